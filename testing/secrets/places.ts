/** All the bytes that a folder holds: its files, the cells of its databases, and what is packed with gzip in either. */
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { constants, gunzipSync } from 'node:zlib';
import Database from 'better-sqlite3';
import { errorCode } from '#shared/errors';

export interface Place {
  /** "logs/main.log", or "quendrill.db (settings)" for the cells of a table. */
  name: string;
  bytes: Buffer;
}

const GZIP_START = Buffer.from([0x1f, 0x8b, 0x08]);
const GZIP_IN_BASE64 = /H4sI[\w+/-]+/g;
const CELL_END = Buffer.from('\n');

/** The running browser removes files as it goes. */
function contentOf(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return Buffer.alloc(0);
    throw error;
  }
}

/** A long value is cut across the pages of the file, so only its cell shows it whole. */
function tablesOf(path: string, name: string): Place[] {
  const database = new Database(path, { readonly: true });
  try {
    const tables = database.prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all();
    return tables.map((table) => {
      const cells = database.prepare<[], unknown[]>(`SELECT * FROM "${table}"`).raw().all().flat();
      const pieces = cells.flatMap((cell) =>
        typeof cell === 'string' || cell instanceof Uint8Array ? [Buffer.from(cell), CELL_END] : [],
      );
      return { name: `${name} (${table})`, bytes: Buffer.concat(pieces) };
    });
  } finally {
    database.close();
  }
}

function unpacked(packed: Buffer): Buffer[] {
  try {
    return [gunzipSync(packed, { finishFlush: constants.Z_SYNC_FLUSH })];
  } catch {
    // Three bytes of a picture or a ciphertext that only looked like a start.
    return [];
  }
}

function packedIn({ name, bytes }: Place): Place[] {
  const streams: Buffer[] = (bytes.toString('latin1').match(GZIP_IN_BASE64) ?? []).map((run) =>
    Buffer.from(run, 'base64'),
  );
  for (let at = bytes.indexOf(GZIP_START); at >= 0; at = bytes.indexOf(GZIP_START, at + 1)) {
    streams.push(bytes.subarray(at));
  }
  return streams.flatMap(unpacked).map((content) => ({ name: `${name} (gzip)`, bytes: content }));
}

export function placesIn(folder: string): Place[] {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files
    .flatMap((file) => {
      const path = join(file.parentPath, file.name);
      const name = relative(folder, path);
      const isOurDatabase = /^quendrill.*\.db$/.test(file.name);
      return [{ name, bytes: contentOf(path) }, ...(isOurDatabase ? tablesOf(path, name) : [])];
    })
    .flatMap((place) => [place, ...packedIn(place)]);
}
