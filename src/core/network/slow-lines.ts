/** On a yacht's satellite line a file can take an hour. What watches it sees each piece go, so that it need not be cut off. */
import { LARGEST_FILE_ANSWER, readAtMost } from '#core/base/guarded-fetch';
import { range } from '#shared/collections';

const PIECE_BYTES = 64 * 1024;

class WatchedBody extends Blob {
  readonly #moved: () => void;

  constructor(bytes: Uint8Array<ArrayBuffer>, moved: () => void) {
    const starts = range(Math.ceil(bytes.length / PIECE_BYTES)).map((index) => index * PIECE_BYTES);
    super(starts.map((start) => bytes.subarray(start, start + PIECE_BYTES)));
    this.#moved = moved;
  }

  /** A request takes the next piece when the connection has room for it. */
  override stream(): ReturnType<Blob['stream']> {
    const watch = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
      transform: (piece, sent) => {
        this.#moved();
        sent.enqueue(piece);
      },
    });
    return super.stream().pipeThrough(watch);
  }
}

/** The bytes as a request's body. */
export function watchedBody(bytes: Uint8Array<ArrayBuffer>, moved: () => void): Blob {
  return new WatchedBody(bytes, moved);
}

async function* watched(pieces: AsyncIterable<Uint8Array>, moved: () => void): AsyncGenerator<Uint8Array> {
  for await (const piece of pieces) {
    moved();
    yield piece;
  }
}

export function readWatched({ body }: Response, moved: () => void, largest = LARGEST_FILE_ANSWER): Promise<Buffer> {
  return readAtMost(largest, body && watched(body, moved));
}
