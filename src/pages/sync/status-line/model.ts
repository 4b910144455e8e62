/** From everything that the page knows about sharing to the state that the status line speaks of. */

import type { SignInStatus } from '#core/sign-in/session';
import type { StepUpStatus } from '#core/sign-in/step-up';
import type { SyncNeed, SyncOverview } from '#core/sync/overview/record';
import type { SyncAllState } from '#core/sync/refresh/sync-all';
import type { SyncLogStatus } from '#core/sync/status/record';
import { sumBy } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { maxIso } from '#shared/stamps';
import { formatCount } from '#shared/written-money';
import { type LeadActivity, leadWords } from '../activity';
import type { SetupState } from '../arrivals';
import { type PlainCompany, plainOverview } from '../company-words';
import { bankNamer, companyLabel, type Roster } from '../roster';
import {
  bottomStateFromLog,
  keepForward,
  pausedInLog,
  type QuietState,
  quietState,
  type ShownProgress,
} from '../status-words/state';
import { parseAt } from '../time-words';

/**
 * Everything `stateOf` reads, gathered by the caller. Nullable fields stand for facts not at hand,
 * and each helper below has to cope with the null.
 */
export interface LineFacts {
  overview: SyncOverview | null;
  log: SyncLogStatus | null;
  roster: Roster;
  session: SignInStatus['state'] | null;
  stepUp: StepUpStatus | null;
  stepUpVerb: string;
  /** The page's own view of the network. */
  online: boolean;
  setup: SetupState;
  /** How far the companies that are coming down are shown to be. */
  arrival: ShownProgress | null;
  syncAll: Pick<SyncAllState, 'running' | 'done' | 'total' | 'banks'> | null;
  activity: LeadActivity | null;
}

/** Null once nothing is coming down, so that the next arrival starts from zero. */
export function arrivalProgress(
  shown: ShownProgress | null,
  setup: SetupState,
  log: SyncLogStatus | null,
): ShownProgress | null {
  // An active setup takes precedence over the log's own count, and both pass through `keepForward`
  // with what was last shown. The caller must therefore hand back the previous result as `shown`.
  if (setup.active) return keepForward(shown, { done: setup.ready, total: setup.total, frac: setup.frac });
  return log?.bringing ? keepForward(shown, log.bringing) : null;
}

/**
 * Builds the page's own findings first, then lays them over a base state. A helper that returns
 * `{}` leaves its field to the base, whereas an explicit null, such as `code: null`, replaces what
 * the base said. Without an overview there are no companies, so no needs and no banks are found.
 */
export function stateOf(facts: LineFacts, at: number): QuietState {
  const { overview, log, roster } = facts;
  const companies = overview ? plainOverview(overview, at, bankNamer(roster)).companies : [];
  const overrides: Partial<QuietState> = {
    online: facts.online && (log?.online ?? true),
    ...signInOf(facts, companies),
    ...adminAccessOf(facts),
    bringing: bringingOf(facts),
    working: workingOf(facts),
    ...banksOf(facts, companies),
  };
  // The log is the base only while it is enabled and not off; otherwise the overview's accounts
  // supply the counts. In that second case the overrides are spread last, so they win over
  // `withoutLog`.
  if (log?.enabled && log.state !== 'off') return bottomStateFromLog(log, overrides);
  return quietState({ ...withoutLog(overview?.accounts ?? [], companies), ...overrides });
}

function anyNeeds(companies: PlainCompany[], kind: SyncNeed['kind']): boolean {
  return companies.some(({ needs }) => needs.some((need) => need.kind === kind));
}

function signInOf({ session }: LineFacts, companies: PlainCompany[]): Partial<QuietState> {
  // An expired or revoked session is reported at once. A plain sign-out counts only if some
  // company has a `signin_expired` need, so somebody who is signed out and has nothing blocked by
  // it sees no request.
  if (session === 'expired' || session === 'revoked') return { signIn: session };
  return session === 'signed-out' && anyNeeds(companies, 'signin_expired') ? { signIn: session } : {};
}

function adminAccessOf({ stepUp, stepUpVerb: verb, log }: LineFacts): Partial<QuietState> {
  const state = stepUp?.relevant ? stepUp.state : null;
  // A missing or zero count becomes 1, so a sentence never speaks of 0 companies.
  const companies = Math.max(1, stepUp?.companies ?? 0);
  // Only the `ending` state of a relevant step-up yields an end time. In other states `ending`
  // stays null, even if `until` is filled.
  const endsAt = state === 'ending' ? parseAt(stepUp?.until) : null;
  const ending = endsAt === null ? null : { at: endsAt, verb };
  // The order of these exits matters: a renewal under way hides the pause that it is about to
  // lift, hence `code: null` beside `resuming`. After that the step-up's own pause wins, and the
  // log's pause is asked only when neither applies.
  if (stepUp?.busy) return { resuming: companies, code: null, ending };
  if (stepUp && state === 'paused') return { code: { companies, names: stepUp.names, verb } };
  return { code: log?.enabled ? pausedInLog(log, verb) : null, ending };
}

function bringingOf({ arrival, setup, roster }: LineFacts): QuietState['bringing'] {
  if (!arrival) return null;
  // A company is named only when at most one is still to come: 2 ready of 3 names it, 1 ready of 3
  // does not. The null from `setup.only` becomes undefined below, and the line then falls back to
  // a count.
  const only = setup.active && setup.total - setup.ready <= 1 ? setup.only : null;
  return { done: arrival.done, total: arrival.total, only: only === null ? undefined : companyLabel(roster, only) };
}

function workingOf({ syncAll, activity }: LineFacts): QuietState['working'] {
  // A run over all companies hides any other activity. With neither, the null of `activity` passes
  // through as "not working".
  if (!syncAll?.running)
    return activity && { label: leadWords(activity), done: activity.current, total: activity.total };
  const { done, total, banks } = syncAll;
  // The place is the company being worked on, so it runs one ahead of `done`: 0 done of 3 says 1,
  // and 3 done of 3 stays at 3 instead of 4. With a total of 0 it is still 1.
  const place = Math.min(done + 1, Math.max(1, total));
  return {
    label: `${banks ? 'Updating' : 'Sharing'} ${formatCount(place)} of ${formatCount(total)} companies…`,
    done,
    total,
  };
}

function banksOf({ overview, roster }: LineFacts, companies: PlainCompany[]): Partial<QuietState> {
  const bankOf = (mcId: number) => bankNamer(roster)(mcId) ?? 'The bank';
  // `banks` comes from accounts whose consent has expired, `signIns` from the needs of the
  // companies. The two lists feed separate rows, so one company may appear in both.
  const expired = overview?.accounts.filter(({ consentExpired }) => consentExpired) ?? [];
  return {
    banks: expired.map(({ managedClientId: mcId, label }) => ({
      bank: bankOf(mcId),
      company: companyLabel(roster, mcId) || label,
      mcId,
    })),
    signIns: companies.flatMap(({ label, needs }) =>
      needs
        .filter(({ kind, action }) => kind === 'bank_signin' && action === 'sign_in_bank')
        .map(({ bank, mcId }) => ({ bank: bank ?? bankOf(mcId), company: label, mcId })),
    ),
  };
}

/** With the sync log off, the last full share stands for the service's answer, and holds for a day. */
function withoutLog(accounts: SyncOverview['accounts'], companies: PlainCompany[]): Partial<QuietState> {
  // One account that is off the network or behind for the team leaves `answeredAt` null, so the
  // line can't claim that everything is shared. Otherwise the newest stamp among the accounts
  // counts, taking `network.lastOkAt` where `teamSharedAt` is missing.
  const isAllShared = accounts.every(({ onNetwork, teamCurrent }) => onNetwork && teamCurrent);
  const lastShared = maxIso(...accounts.map(({ teamSharedAt, network }) => teamSharedAt ?? network.lastOkAt));
  return {
    kept: sumBy(accounts, ({ network }) => network.waiting),
    failing: anyNeeds(companies, 'share_problem'),
    update: anyNeeds(companies, 'update_required'),
    answeredAt: isAllShared ? parseAt(lastShared) : null,
    answerWindowMs: DAY_MS,
  };
}
