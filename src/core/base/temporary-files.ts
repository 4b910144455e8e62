/** Copies that another program shows or the database reads for a while. Nobody else who uses the computer can open them. */
import { chmodSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { removePath, userDataPath } from './files';

const FOLDER = 'temporary';
const OWNER_ONLY_FOLDER = 0o700;

/** A path for such a copy, in a folder that exists. The copy goes when the person signs out, and when the app ends or starts. */
export function temporaryPath(...segments: string[]): string {
  const path = join(userDataPath(FOLDER), ...segments);
  mkdirSync(dirname(path), { recursive: true, mode: OWNER_ONLY_FOLDER });
  // A folder that was there already keeps its own mode.
  chmodSync(userDataPath(FOLDER), OWNER_ONLY_FOLDER);
  return path;
}

export function removeTemporaryFiles(): void {
  removePath(userDataPath(FOLDER));
}
