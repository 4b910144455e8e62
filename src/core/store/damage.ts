/** A bad disk can harm pages of the database. What was on them must not pass for what was never there. */
import { background } from '#core/base/background';
import { userDataPath } from '#core/base/files';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { SERVICE_NAME } from '#shared/addresses';
import { appDisplayName } from '#shared/edition';
import { errorCode } from '#shared/errors';

export const DAMAGED = 'This could not be read, because part of the data on this Mac is damaged.';

/**
 * Only the start is anchored, so longer codes such as SQLITE_CORRUPT_INDEX match too. SQLITE_FULL
 * and SQLITE_IOERR_WRITE do not: a failed write does not mean that stored pages are harmed.
 */
const DAMAGE_CODE = /^SQLITE_(CORRUPT|NOTADB|IOERR_(READ|SHORT_READ|DATA|CORRUPTFS))/;

const state = perRun(() => ({ isTold: false }));

/**
 * An error without a code is compared as empty text and so does not count as damage.
 */
export function isDamage(error: unknown): boolean {
  return DAMAGE_CODE.test(errorCode(error) ?? '');
}

export function howToRestore(): string {
  return (
    `Quit ${appDisplayName()} and put back a backup of the folder ${userDataPath()}: what was shared since then comes ` +
    `back from ${SERVICE_NAME}. Without a backup, move the folder away and sign in again, which brings all that was ` +
    'ever shared. Keep the damaged folder, for only it has what was not.'
  );
}

async function tell(): Promise<void> {
  const { dialogs, shell, windows } = host();
  const pressed = await dialogs.message({
    message: 'Part of the data on this Mac is damaged',
    detail: `Until it is restored, some figures cannot be shown. ${howToRestore()}`,
    buttons: ['Show the Folder', 'Close'],
    parent: windows.pages()[0],
  });
  // Buttons are numbered from 0 in the order given above, so a change of their order must change
  // this test too.
  if (pressed === 0) await shell.showInFolder(userDataPath());
}

/** Tells the person, once in a run. */
export function tellOfDamage(): void {
  if (state().isTold) return;
  // Set before the dialog opens, so that further failed reads while it is still on screen do not
  // open another. The caller is not kept waiting for the answer.
  state().isTold = true;
  background('[db] telling of the damage', tell);
}
