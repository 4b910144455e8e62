/**
 * How much a ZIP holds, found by unpacking it: a few kilobytes can hold gigabytes, and what the file says of its own sizes
 * is not trusted. The entries are found as `@e965/xlsx` finds them, so that it reads no other ones.
 */
import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import { errorCode } from '#shared/errors';

const END_OF_DIRECTORY = Buffer.from('PK\x05\x06', 'latin1');
const STORED = 0;
const WIDE_SIZES = 0x0001;

const unpack = promisify<Uint8Array, { maxOutputLength: number }, Buffer>(inflateRaw);

/** The field in which an entry can give other sizes than in its head. */
function hasWideSizes(extra: Buffer): boolean {
  for (let at = 0; at + 4 <= extra.length; at += 4 + extra.readUInt16LE(at + 2)) {
    if (extra.readUInt16LE(at) === WIDE_SIZES) return true;
  }
  return false;
}

/** The names of the files in the ZIP; null when it unpacks to more than so many bytes. Throws for one that is damaged. */
export async function filesWithin(most: number, bytes: Uint8Array): Promise<string[] | null> {
  const zip = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const end = zip.lastIndexOf(END_OF_DIRECTORY);
  if (end < 0) throw new Error('The ZIP has no directory.');
  const entries = zip.readUInt16LE(end + 10);
  let at = zip.readUInt32LE(end + 16);
  const names: string[] = [];
  let left = most;
  for (let entry = 0; entry < entries; entry++) {
    const head = zip.readUInt32LE(at + 42);
    const listedExtraAt = at + 46 + zip.readUInt16LE(at + 28);
    const commentAt = listedExtraAt + zip.readUInt16LE(at + 30);
    at = commentAt + zip.readUInt16LE(at + 32);

    const nameAt = head + 30;
    const extraAt = nameAt + zip.readUInt16LE(head + 26);
    const dataAt = extraAt + zip.readUInt16LE(head + 28);
    names.push(zip.toString('latin1', nameAt, extraAt));
    const extras = [zip.subarray(listedExtraAt, commentAt), zip.subarray(extraAt, dataAt)];
    if (zip.readUInt16LE(head + 8) === STORED) {
      left -= extras.some(hasWideSizes) ? zip.length : zip.readUInt32LE(head + 18);
    } else {
      const unpacked = await unpack(zip.subarray(dataAt), { maxOutputLength: Math.max(1, left) }).catch(tooLong);
      left -= unpacked?.length ?? Infinity;
    }
    if (left < 0) return null;
  }
  return names;
}

/** Null for an entry that was cut off at the bound. */
function tooLong(error: unknown): null {
  if (errorCode(error) === 'ERR_BUFFER_TOO_LARGE') return null;
  throw error;
}
