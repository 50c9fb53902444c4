/* Runs in a thread of its own, and answers a list of addresses with what the pictures hold. */

export interface PictureOrder {
  id: number;
  addresses: readonly string[];
}

export interface PictureDelivery {
  id: number;
  pictures: (string | null)[];
}

declare const FileReaderSync: new () => { readAsDataURL(blob: Blob): string };

addEventListener('message', async ({ data: { id, addresses } }: MessageEvent<PictureOrder>) => {
  const pictures = await Promise.all(addresses.map((address) => read(address).catch(() => null)));
  postMessage({ id, pictures } satisfies PictureDelivery);
});

async function read(address: string): Promise<string | null> {
  const response = await fetch(address);
  const picture = await response.blob();
  // What the server has of a file whose drive is away may be an older picture.
  const isCurrent = response.ok && !response.headers.has('X-Source-Unavailable');
  return isCurrent && picture.type.startsWith('image/') ? new FileReaderSync().readAsDataURL(picture) : null;
}
