/** What this Mac knows of the personal accounts that the person can see. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { hasFeature } from '#core/identity/features';
import { primaryIdForUid, primaryOf } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { jsonSetting, type Setting } from '#core/store/settings';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { type PersonalState, type PersonalSummary, tabsOfAccount } from '#shared/personal-account';
import { isRecord } from '#shared/values';
import { infoOfSummary, personalOfMe } from './parse';

type Kept = Pick<PersonalState, 'mine' | 'accounts' | 'summaries'>;

/**
 * Null means not read yet in this run. `kept` then loads the saved setting once, and later reads
 * stay in memory.
 */
const memory = perRun<{ kept: Kept | null }>(() => ({ kept: null }));

function setting(): Setting<Partial<Kept>> {
  return jsonSetting('me:personal');
}

/**
 * Checks just the UID and the tabs, so the other fields of a saved summary are taken as they were
 * written.
 */
function isSummary(value: unknown): value is PersonalSummary {
  return isRecord(value) && typeof value.uid === 'string' && Array.isArray(value.tabs);
}

/**
 * Each part is checked on its own: an unusable one becomes empty and the rest is still used.
 */
function load(): Kept {
  const { mine, accounts, summaries } = setting().get() ?? {};
  return {
    mine: isSummary(mine) ? mine : null,
    accounts: isRecord(accounts) ? accounts : {},
    summaries: Object.fromEntries(Object.entries(summaries ?? {}).filter(([, summary]) => isSummary(summary))),
  };
}

function kept(): Kept {
  const held = memory();
  held.kept ??= load();
  return held.kept;
}

/**
 * Memory comes first, so the new state holds for this run even when saving fails. The event goes
 * out last and in both cases, and carries what was just set.
 */
function keep(next: Kept): void {
  memory().kept = next;
  try {
    setting().set(next);
  } catch (error) {
    log.warn(`[personal] kept in memory only: ${errorText(error, 120)}`);
  }
  emit('personalChanged', personalState());
}

export function personalState(): PersonalState {
  const byMc: PersonalState['byMc'] = {};
  for (const uid of Object.keys(kept().accounts)) {
    const mcId = primaryIdForUid(uid);
    // An account without a company on this Mac has no id here. It stays in `accounts` and is only
    // missing from `byMc`.
    if (mcId !== null) byMc[mcId] = uid;
  }
  return { on: hasFeature('personal_accounts'), ...kept(), byMc };
}

/** The "me" answer replaces the accounts, and the summaries of those that it no longer names go. */
export function rememberMePersonal(me: unknown): void {
  const { mine, accounts } = personalOfMe(me);
  const summaries = Object.fromEntries(Object.entries(kept().summaries).filter(([uid]) => uid in accounts));
  // The own account's summary comes whole with this answer and replaces the stored one. Other
  // summaries are kept as they were last read.
  if (mine) summaries[mine.uid] = mine;
  keep({ mine, accounts, summaries });
}

/**
 * Changes `mine` only if it is already this account. Another account joins `accounts` and
 * `summaries`, and `mine` is set anew by `rememberMePersonal` alone.
 */
export function putSummary(summary: PersonalSummary): void {
  const { mine, accounts, summaries } = kept();
  keep({
    mine: mine?.uid === summary.uid ? summary : mine,
    accounts: { ...accounts, [summary.uid]: infoOfSummary(summary) },
    summaries: { ...summaries, [summary.uid]: summary },
  });
}

/**
 * Goes through the primary id first, so that each bank of an account leads to the same UID.
 */
export function accountUidOf(mcId: number): string | null {
  return companyUidOf(managed.get(primaryOf(mcId)));
}

export function isKnownAccount(uid: string): boolean {
  // The keys are lower-case, as the parsers write them, so the UID must be given that way too.
  return uid in kept().accounts;
}

/** Null when the company is no personal account, or its tabs are not known. */
export function personalTabsOfMc(mcId: number): string[] | null {
  const uid = accountUidOf(mcId);
  return uid ? tabsOfAccount(kept(), uid) : null;
}
