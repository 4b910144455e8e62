/*
 * Converts a HEIC photo to JPEG in a worker thread of its own, so that the calling thread stays
 * free meanwhile.
 */
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';

const QUALITY = 0.8;

const require = createRequire(import.meta.url);

/** A photo takes a second or more. */
const THREAD = `
  const { parentPort, workerData: { library, bytes, quality } } = require('node:worker_threads');
  require(library)({ buffer: bytes, format: 'JPEG', quality }).then((jpeg) => parentPort.postMessage(jpeg));
`;

/** An iPhone's photo as the JPEG that models and pages can read. */
export function jpegOfHeic(bytes: Uint8Array): Promise<Buffer> {
  // Resolved here, from this module, because code started with `eval` would look for the package
  // from the working directory.
  const workerData = { library: require.resolve('heic-convert'), bytes, quality: QUALITY };
  return new Promise((resolve, reject) => {
    const thread = new Worker(THREAD, { eval: true, execArgv: [], workerData });
    thread.once('message', (jpeg: Uint8Array) => resolve(Buffer.from(jpeg)));
    thread.once('error', (cause) => reject(new Error('That HEIC photo could not be opened.', { cause })));
    // A thread also exits after success, when this reject no longer has an effect. It settles the
    // promise for a thread that ends without a message or an error.
    thread.once('exit', () => reject(new Error('That HEIC photo could not be opened.')));
  });
}
