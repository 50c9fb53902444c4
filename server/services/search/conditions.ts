/** A part of a WHERE clause with the values to bind in it. */
export interface Condition {
  sql: string;
  values: readonly (string | number)[];
}

export function allOf(conditions: readonly Condition[]): Condition {
  return join(conditions, 'AND') ?? { sql: '1', values: [] };
}

export function anyOf(conditions: readonly Condition[]): Condition {
  return join(conditions, 'OR') ?? { sql: '0', values: [] };
}

/** Joins halves: SQLite refuses a chain of a thousand, which a pasted list of names easily makes. */
function join(conditions: readonly Condition[], operator: 'AND' | 'OR'): Condition | undefined {
  if (conditions.length < 2) return conditions[0];
  const middle = conditions.length >> 1;
  const left = join(conditions.slice(0, middle), operator)!;
  const right = join(conditions.slice(middle), operator)!;
  return { sql: `(${left.sql} ${operator} ${right.sql})`, values: [...left.values, ...right.values] };
}
