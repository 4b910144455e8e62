/** What the setting-up screen says of each company while its copy comes down. */
import type { AccessRecord } from '#core/identity/access';
import type { SignInStatus } from '#core/sign-in/session';
import type { RestoreProgress } from '#core/sync/restore-progress';
import type { VaultProgress } from '#core/sync/vault/progress';
import { SERVICE_NAME } from '#shared/addresses';
import { localDay, localTime } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { counted, formatCount } from '#shared/written-money';
import { parseWhen } from '../times';

/**
 * How many names the admin block spells out; the rest become a number.
 */
const LISTED_SHOWN = 5;

export const STEP_NAMES = ['Found', 'Ledger', 'Documents', 'Ready'] as const;

export type StepState = 'done' | 'busy' | 'bad' | 'waiting';

export interface CompanyProgress {
  /**
   * True as soon as the company can be opened, which may be before its documents are all here.
   */
  ready: boolean;
  steps: Record<(typeof STEP_NAMES)[number], StepState>;
  status: string;
  isTrouble: boolean;
  /**
   * Null where there is nothing to measure: in a row made from a restore, and for an empty vault.
   */
  bar: { percent: number; isDone: boolean } | null;
  copyOf: string | null;
}

export type AdminBlock =
  | { kind: 'listed'; count: string; names: string[]; more: string | null; note: string }
  | { kind: 'needs-authenticator' };

export function isHere({ managedClientId, state }: AccessRecord): boolean {
  return managedClientId !== null && state === 'active';
}

/**
 * The companies whose download this screen follows. Those held through god mode are left out even
 * when active; adminBlock() speaks for that side.
 */
export function followedRows(access: readonly AccessRecord[]): AccessRecord[] {
  return access.filter((row) => isHere(row) && row.via !== 'godmode');
}

export function companyProgress(
  { abilities }: Pick<AccessRecord, 'abilities'>,
  vault: VaultProgress | undefined,
  restore: RestoreProgress | undefined,
): CompanyProgress {
  // Without this ability the role has no ledger to fetch, so vault progress is ignored and
  // restoreRow() calls the company ready. With it, any vault progress wins over the restore.
  const hasLedger = abilities.includes('txn.read');
  return hasLedger && vault ? vaultRow(vault) : restoreRow(hasLedger, restore);
}

/**
 * The first true flag wins, in the order done, busy, bad. A caller may thus pass `bad: true` as
 * the remainder, as vaultRow() does for Found: neither done nor busy then means 'bad'.
 */
function stepState({ done, busy, bad }: Partial<Record<StepState, boolean>>): StepState {
  if (done) return 'done';
  if (busy) return 'busy';
  return bad ? 'bad' : 'waiting';
}

function restoreRow(hasLedger: boolean, restore: RestoreProgress | undefined): CompanyProgress {
  const done = !hasLedger || restore?.phase === 'done';
  // Tests `done` first, so a failed restore is no trouble for a role that has no ledger.
  const bad = !done && restore?.phase === 'failed';
  return {
    ready: done,
    steps: {
      Found: 'done',
      Ledger: stepState({ done, busy: restore?.phase === 'restoring', bad }),
      Documents: stepState({ done, bad }),
      Ready: stepState({ done }),
    },
    status: hasLedger ? restoreStatus(restore) : 'Ready — your role here has no ledger to download',
    isTrouble: bad,
    bar: null,
    copyOf: null,
  };
}

function restoreStatus(restore: RestoreProgress | undefined): string {
  if (!restore) return 'Queued — starts in a moment';
  if (restore.phase === 'restoring') return 'Bringing the ledger…';
  // This text is also used when the reason is blank.
  if (restore.phase === 'failed') return restore.reason || 'Could not set up yet — it retries by itself';
  return heldWords(restore);
}

function heldWords({ transactions, documents }: { transactions: number; documents: number }): string {
  return joinPresent([counted(transactions, 'transaction'), counted(documents, 'document')]);
}

function vaultRow(vault: VaultProgress): CompanyProgress {
  const { phase } = vault;
  // The documents phase follows the ledger, so reaching it means the ledger is complete.
  const isLedgerHere = phase === 'documents' || phase === 'done';
  // An empty vault has nothing to fetch, so the company can be opened although its Ledger and
  // Documents steps stay 'waiting'.
  const ready = isLedgerHere || phase === 'empty';
  // Both phases turn the Ledger step 'bad'. They differ at Found: a waiting copy was found, a
  // failed one counts as not found.
  const isTrouble = phase === 'failed' || phase === 'waiting';
  const copied = parseWhen(vault.versionAt);
  return {
    ready,
    steps: {
      Found: stepState({ done: phase !== 'checking' && phase !== 'failed', busy: phase === 'checking', bad: true }),
      Ledger: stepState({ done: isLedgerHere, busy: phase === 'ledger', bad: isTrouble }),
      Documents: stepState({ done: phase === 'done', busy: phase === 'documents' }),
      Ready: stepState({ done: ready }),
    },
    status: vaultStatus(vault),
    isTrouble,
    bar: phase === 'empty' ? null : { percent: Math.round(100 * vaultShare(vault)), isDone: phase === 'done' },
    copyOf: copied && `Copy of ${dayAndMonth(localDay(copied))}, ${localTime(copied)}`,
  };
}

/** The documents are most of the bytes, so they take most of the bar. */
function vaultShare({ phase, partsDone, partsTotal, filesDone, filesTotal }: VaultProgress): number {
  if (phase === 'done') return 1;
  // Begins at 0.3, where the ledger phase ends, so the bar does not jump back: 100 of 200 files
  // give 0.3 + 0.7 × 0.5 = 0.65, or 65 percent. No files at all counts as finished instead of
  // dividing by zero, and the cap holds the share at 1 if more files are done than were announced.
  if (phase === 'documents') return 0.3 + 0.7 * (filesTotal ? Math.min(1, filesDone / filesTotal) : 1);
  // Runs from 0.05 to 0.3: 2 of 5 parts give 0.05 + 0.25 × 0.4 = 0.15, or 15 percent. An unknown
  // total of 0 stays at 0.05.
  if (phase === 'ledger') return 0.05 + 0.25 * (partsTotal ? partsDone / partsTotal : 0);
  // Checking, waiting and failed share this small fixed amount, shown as 3 percent. An empty vault
  // never asks, since vaultRow() gives it no bar.
  return 0.03;
}

function vaultStatus(vault: VaultProgress): string {
  const outOf = (done: number, total: number) => `${formatCount(done)} of ${formatCount(total)}`;
  // There is no default case, so under strict null checks a new phase without words here is a type
  // error.
  switch (vault.phase) {
    case 'checking':
      return `Looking on ${SERVICE_NAME}…`;
    case 'empty':
      return `Nothing on Tolvik yet — its ledger comes once its bank is connected (here or in Quendrill); every Mac then gets it from ${SERVICE_NAME}`;
    case 'ledger':
      return `Ledger · ${outOf(vault.partsDone, vault.partsTotal)} parts`;
    case 'documents':
      return `${counted(vault.transactions, 'transaction')} here · documents ${outOf(vault.filesDone, vault.filesTotal)}`;
    case 'done':
      // With one bank the second part is false and is left out; from two on it is named, as in
      // "1,200 transactions · 40 documents · 2 banks".
      return joinPresent([heldWords(vault), vault.banks > 1 && `${formatCount(vault.banks)} banks`]);
    case 'waiting':
      return vault.message || `${SERVICE_NAME} is busy — it carries on by itself`;
    case 'failed':
      return vault.message || 'Could not download yet — it retries by itself';
  }
}

/** "1 document", "1,200 documents" */
function companies(count: number): string {
  return counted(count, 'company', 'companies');
}

export function countWords(ready: number, all: number): string {
  // Without this, an empty list would pass the test below and read as if all 0 companies were
  // ready. Otherwise the count names those still missing: 2 ready of 3 gives "Setting up 1 of 3
  // companies".
  if (all === 0) return '';
  return ready === all ? `All ${companies(all)} ready` : `Setting up ${formatCount(all - ready)} of ${companies(all)}`;
}

export function adminBlock(
  status: SignInStatus,
  godmodeListed: number,
  access: readonly AccessRecord[],
): AdminBlock | null {
  // Lazy records, and god-mode records that have no id yet.
  const listed = access.filter(
    (row) => row.state === 'lazy' || (row.via === 'godmode' && row.managedClientId === null),
  );
  // The number handed in and the records held here may differ, and the larger is taken. So the
  // count is never below the number of names, and the remainder worded below cannot be negative.
  const count = Math.max(godmodeListed, listed.length);
  // Without god mode, or with nothing to list, the block shrinks to the authenticator hint or to
  // null, which draws no block.
  if (!status.godmode || count === 0) return status.godmodeNeedsAuthenticator ? { kind: 'needs-authenticator' } : null;
  // With a count of 12 and five names, the remainder reads "and 7 more". If there are no names at
  // all it is left out, as there is nothing for it to continue.
  const names = listed.slice(0, LISTED_SHOWN).map((row) => row.companyName || row.companyUid);
  return {
    kind: 'listed',
    count: `${companies(count)} listed — each downloads when you open it`,
    names,
    more: names.length > 0 && count > names.length ? `and ${formatCount(count - names.length)} more` : null,
    note: status.godmodeReady
      ? 'God mode needs your authenticator app, and asks again after 12 hours. Every company you open is written to that company’s access register as “Tolvik support”.'
      : 'Sign in with your authenticator code to open these companies — god mode asks again after 12 hours.',
  };
}
