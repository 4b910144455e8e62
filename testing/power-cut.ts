/**
 * What a power cut does to a core's database: of its log, only what was brought to the disk is still there. SQLite does
 * that by itself when it carries the log into the database, and the core where something must not be lost.
 */
import {
  closeSync,
  copyFileSync,
  existsSync,
  openSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { devNull } from 'node:os';
import { join } from 'node:path';
import { parseJson, record } from '#shared/values';

const FILE_HEADER_BYTES = 32;
const FRAME_HEADER_BYTES = 24;
const INDEX_HEAD_BYTES = 136;

interface LogState {
  /** Another one whenever the log begins anew. */
  salt: string;
  frames: number;
  /** Those of them that have been carried into the database. */
  carried: number;
  frameBytes: number;
}

function databaseIn(userData: string): string {
  return join(userData, 'quendrill.db');
}

function notePath(userData: string): string {
  return join(userData, 'on-disk.json');
}

const openIndexes = new Map<string, { file: number; inode: number }>();

/**
 * The head of the log's index. Its file stays open: closing it would end SQLite's own locks on it in this process, and whoever
 * reads the database next from another would cut the index short under the core, which dies of that.
 */
function indexHead(path: string): Buffer {
  const inode = statSync(path).ino;
  let index = openIndexes.get(path);
  if (index?.inode !== inode) {
    if (index) closeSync(index.file);
    index = { file: openSync(path, 'r'), inode };
    openIndexes.set(path, index);
  }
  const head = Buffer.alloc(INDEX_HEAD_BYTES);
  readSync(index.file, head, 0, head.length, 0);
  return head;
}

/** The log's state by its index, in the layout that SQLite's file format gives it. */
function logState(database: string): LogState {
  const index = indexHead(`${database}-shm`);
  return {
    salt: index.toString('hex', 32, 40),
    frames: index.readUInt32LE(16),
    carried: Math.max(index.readUInt32LE(96), index.readUInt32LE(128)),
    frameBytes: index.readUInt16LE(14) + FRAME_HEADER_BYTES,
  };
}

/** The log's state; null while there is none. */
function stateIn(userData: string): LogState | null {
  return existsSync(`${databaseIn(userData)}-shm`) ? logState(databaseIn(userData)) : null;
}

function noted(userData: string): Partial<LogState> {
  return record(parseJson(existsSync(notePath(userData)) ? readFileSync(notePath(userData), 'utf8') : null));
}

function note(userData: string, state: LogState | null): void {
  const { salt, frames = 0 } = noted(userData);
  if (state && (state.salt !== salt || state.frames > frames)) writeFileSync(notePath(userData), JSON.stringify(state));
}

/** Call it twice a minute: the system writes everything to the disk by itself, half a minute after the core did. */
export function systemWriteBack(userData: string): () => void {
  let last: LogState | null = null;
  return () => {
    note(userData, last);
    last = stateIn(userData);
  };
}

/** From now on notes beside the database how much of its log this process has brought to the disk. */
export async function noteSyncs(userData: string): Promise<() => void> {
  const some = await open(devNull);
  const handles: FileHandle = Object.getPrototypeOf(some);
  await some.close();
  const { datasync } = handles;
  handles.datasync = async function (this: FileHandle) {
    const state = stateIn(userData);
    await datasync.call(this);
    note(userData, state);
  };
  return () => {
    handles.datasync = datasync;
  };
}

/** Takes from the database what no disk would still have. Its core must have been killed. */
export function cutLog(userData: string): void {
  const database = databaseIn(userData);
  if (!existsSync(`${database}-shm`)) return;
  const { salt, carried, frameBytes } = logState(database);
  const synced = noted(userData);
  const frames = Math.max(carried, synced.salt === salt ? (synced.frames ?? 0) : 0);
  truncateSync(`${database}-wal`, FILE_HEADER_BYTES + frames * frameBytes);
  rmSync(`${database}-shm`);
}

/** The database as a running core would find it if the power went now. */
export function afterPowerCut(userData: string, folder: string): string {
  for (const name of ['quendrill.db', 'quendrill.db-wal', 'quendrill.db-shm', 'on-disk.json']) {
    if (existsSync(join(userData, name))) copyFileSync(join(userData, name), join(folder, name));
  }
  cutLog(folder);
  return databaseIn(folder);
}
