/** Hashes and compresses a text that is too long to be made, or worked on, in one go. */
import { createHash } from 'node:crypto';
import { constants, crc32, deflateRawSync } from 'node:zlib';
import { eachInSteps, type Steps } from '#core/base/steps';
import { sumBy } from '#shared/collections';

const BLOCK_LENGTH = 256 * 1024;
const MAX_BYTES_PER_CHARACTER = 3;
const CHUNKS_PER_STEP = 16;

/** Deflate, no name, no time, best compression, no particular system. */
const GZIP_HEADER = Buffer.from([0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 2, 0xff]);
const LAST_EMPTY_BLOCK = Buffer.from([3, 0]);

export interface Packed {
  body: Buffer;
  sha256: string;
  bytes: number;
}

/** Every block is written here. A buffer for each would pile up outside the heap, where memory is seldom given back. */
const scratch = Buffer.allocUnsafeSlow(4 * BLOCK_LENGTH);

function bytesOf(block: string): Buffer {
  const fits = block.length * MAX_BYTES_PER_CHARACTER <= scratch.length;
  return fits ? scratch.subarray(0, scratch.write(block)) : Buffer.from(block);
}

/** Hands over the text's bytes a block at a time, and pauses between blocks. `take` must not keep them. */
function* eachBlock(pieces: Iterable<string>, take: (block: Buffer) => void): Steps {
  let block = '';
  for (const piece of pieces) {
    block += piece;
    if (block.length < BLOCK_LENGTH) continue;
    take(bytesOf(block));
    block = '';
    yield;
  }
  take(bytesOf(block));
}

export function* sha256OfPieces(pieces: Iterable<string>): Steps<string> {
  const hash = createHash('sha256');
  yield* eachBlock(pieces, (block) => hash.update(block));
  return hash.digest('hex');
}

function gzipTrailer(checksum: number, length: number): Buffer {
  const trailer = Buffer.alloc(8);
  trailer.writeUInt32LE(checksum, 0);
  trailer.writeUInt32LE(length % 2 ** 32, 4);
  return trailer;
}

/** One ordinary gzip stream. Each block is flushed to a byte's end, so the blocks can simply follow one another. */
export function* compress(pieces: Iterable<string>): Steps<Packed> {
  // Bytes as Latin-1 texts: a small buffer would keep alive the whole pool that it was cut from.
  const chunks: string[] = [];
  const hash = createHash('sha256');
  function add(chunk: Buffer): void {
    chunks.push(chunk.toString('latin1'));
    hash.update(chunk);
  }
  let [checksum, length] = [0, 0];
  add(GZIP_HEADER);
  yield* eachBlock(pieces, (block) => {
    if (block.length === 0) return;
    add(deflateRawSync(block, { level: 9, finishFlush: constants.Z_SYNC_FLUSH }));
    checksum = crc32(block, checksum);
    length += block.length;
  });
  add(LAST_EMPTY_BLOCK);
  add(gzipTrailer(checksum, length));
  const body = Buffer.allocUnsafeSlow(sumBy(chunks, (chunk) => chunk.length));
  let end = 0;
  yield* eachInSteps(chunks, CHUNKS_PER_STEP, (chunk) => {
    end += body.write(chunk, end, 'latin1');
  });
  return { body, sha256: hash.digest('hex'), bytes: body.length };
}
