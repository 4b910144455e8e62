/** Which banks this computer holds a session with. */
import { bridge } from '#pages/kit/bridge';
import { every } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { paintChipsAndKinds } from '../chips';
import { updateSessionIndicator } from '../session-pill';
import { bankState, hasSeveralBanks, isSignedInInView, signedIn, watchCompany } from '../state';
import { updateButtons } from './buttons';

const POLL_MS = 8 * SECOND_MS;

export function startBankSessionPoll(): void {
  every(POLL_MS, followSessions);
}

/** Shows which banks this computer holds a session with now. */
export async function followSessions(): Promise<void> {
  if (bankState.scope.company === null) return;
  const changed = await readSignedIn();
  updateButtons();
  if (changed) void updateSessionIndicator();
  if (changed && hasSeveralBanks()) void paintChipsAndKinds();
}

/** Reads which banks this computer holds a session with, without asking any. Answers whether that changed. */
export async function readSignedIn(): Promise<boolean> {
  const isCurrent = watchCompany();
  const read = async (id: number) => ({ id, isIn: await bridge.bankIsLoggedIn(id).catch(() => signedIn.get(id)) });
  const answers = await Promise.all(bankState.scope.ids.map(read));
  if (!isCurrent()) return false;
  const changed = answers.some(({ id, isIn }) => isIn !== signedIn.get(id));
  for (const { id, isIn } of answers) signedIn.set(id, isIn ?? false);
  bankState.lastLoggedIn = isSignedInInView();
  return changed;
}
