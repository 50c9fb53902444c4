/** What `look` sees each time in the moment in which the portal takes a submit: all that outlives a kill right then. */
export function atSubmits<Seen>({ submissions }: { submissions: unknown[] }, look: () => Seen): Seen[] {
  const seen: Seen[] = [];
  submissions.push = (...taken) => {
    seen.push(look());
    return Array.prototype.push.apply(submissions, taken);
  };
  return seen;
}
