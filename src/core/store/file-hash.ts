import { readFileSync, statSync } from 'node:fs';
import { sha256Hex } from '#core/base/hash';
import { sql, uncounted } from './db';

export interface FileHash {
  sha256: string;
  bytes: number;
}

/** A file is read again only when its size or its time has changed. Null for anything but a readable, regular file. */
export function hashFile(path: string): FileHash | null {
  try {
    const stats = statSync(path);
    if (!stats.isFile()) return null;
    const key = [path, stats.size, Math.floor(stats.mtimeMs)];
    const cached = sql<string>('SELECT sha256 FROM vault_file_hash WHERE path = ? AND size = ? AND mtime_ms = ?')
      .pluck()
      .get(...key);
    if (cached) return { sha256: cached, bytes: stats.size };
    const sha256 = sha256Hex(readFileSync(path));
    const keep = sql('INSERT OR REPLACE INTO vault_file_hash (path, size, mtime_ms, sha256) VALUES (?, ?, ?, ?)');
    uncounted(() => keep.run(...key, sha256));
    return { sha256, bytes: stats.size };
  } catch {
    return null;
  }
}
