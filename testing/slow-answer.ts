import { SECOND_MS } from '#shared/days';
import type { TestClock } from './clock';

/** The answer with its body in four pieces, of which each takes 25 seconds, as over a yacht's line. */
export async function slowly(clock: TestClock, answer: Response): Promise<Response> {
  const file = new Uint8Array(await answer.arrayBuffer());
  const size = Math.ceil(file.length / 4);
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    async pull(pieces) {
      if (sent >= file.length) return pieces.close();
      await clock.advance(25 * SECOND_MS);
      pieces.enqueue(file.subarray(sent, sent + size));
      sent += size;
    },
  });
  return new Response(body, { headers: answer.headers });
}
