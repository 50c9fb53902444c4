/* Reading the server's event streams. */

/** The events in what a stream has sent. */
export function eventsIn<Event>(text: string): Event[] {
  return [...text.matchAll(/^data: (.*)$/gm)].map(([, json = '']) => JSON.parse(json));
}

/** Each event as it arrives, until the stream ends. */
export async function* followEvents<Event>(stream: Response): AsyncGenerator<Event> {
  let unread = '';
  for await (const text of (stream.body as ReadableStream).pipeThrough(new TextDecoderStream())) {
    const frames = (unread + text).split('\n\n');
    unread = frames.pop() ?? '';
    yield* frames.flatMap(eventsIn<Event>);
  }
}
