/** What the status line can say, most pressing first. */

import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import { localTime } from '#shared/days';
import { isPresent } from '#shared/values';
import { formatCount } from '#shared/written-money';
import { timeWords } from '../time-words';
import { bankNames, CHANGES, COMPANIES, countOf, fitName, type Noun, possessive } from './names';
import type { FailedJob, Progress, QuietState } from './state';

/**
 * What the button beside the sentence does. The rules only name the kind; carrying it out is left
 * to whoever draws the row.
 */
export interface RowAction {
  kind: 'signin' | 'update' | 'code' | 'help' | 'details' | 'sync' | 'authorise';
  label: string;
  /** The bank record that `authorise` is for. */
  mcId?: number;
}

/**
 * `row` tells which rule spoke and `dot` how it looks. The two are separate because several rows
 * share a dot.
 */
export interface StatusRow {
  row:
    | 'disk'
    | 'signin'
    | 'offline'
    | 'update'
    | 'resuming'
    | 'code'
    | 'unverified'
    | 'refused'
    | 'lost'
    | 'job'
    | 'ending'
    | 'bringing'
    | 'sending'
    | 'checking'
    | 'unreachable'
    | 'stale'
    | 'working'
    | 'bank'
    | 'banksignin'
    | 'shared';
  dot: 'wine' | 'off' | 'warn' | 'bad' | 'busy' | 'ok';
  text: string;
  /**
   * Kept apart from `text` so that `lineParts` can place it: a text ending in the word "at" is
   * completed by the time, any other has it set beside it.
   */
  time: string | null;
  progress: Progress | null;
  action: RowAction | null;
  title: string;
}

/**
 * What a rule must supply. Time, progress and action may be left out, and `bottomLine` fills them
 * with null.
 */
type Said = Pick<StatusRow, 'row' | 'dot' | 'text' | 'title'> & Partial<StatusRow>;
/**
 * A rule returns null when it has nothing to say, which passes the turn to the next one in
 * `RULES`.
 */
type Rule = (state: QuietState, at: number) => Said | null;

const BANKS: Noun = { one: 'bank', many: 'banks' };
const JOB_NAME_MAX = 16;

const DETAILS: RowAction = { kind: 'details', label: 'Details' };
const HELP: RowAction = { kind: 'help', label: 'See what to do' };
const SYNC: RowAction = { kind: 'sync', label: 'Sync' };
const UPDATE: RowAction = { kind: 'update', label: 'Update' };

/**
 * `noun` follows a company's possessive ("A’s latest copy") and `several` stands before "for 2
 * companies", which is why the copy needs its own article there. `jobSentence` also compares the
 * nouns to tell whether jobs are of one kind, so two jobs sharing a noun would count as the same.
 */
const JOB_WORDS = {
  copy: { verb: 'share', noun: 'latest copy', several: 'the latest copy' },
  tables: { verb: 'share', noun: 'data', several: 'data' },
  records: { verb: 'share', noun: 'records', several: 'records' },
  register: { verb: 'share', noun: 'activity', several: 'activity' },
  keys: { verb: 'get', noun: 'bank details', several: 'bank details' },
};

const WORK_IS_KEPT = 'Your work on this Mac is kept; it is shared once you sign in';
const SIGN_IN_WORDS = {
  expired: { text: 'Sign in again to share your changes — nothing is lost', title: `${WORK_IS_KEPT} again` },
  revoked: {
    text: `Signed out on ${SERVICE_NAME} — sign in to share your changes`,
    title: `This Mac was signed out on ${SERVICE_NAME}. Your work on it is kept; it is shared once you sign in`,
  },
  'signed-out': { text: 'Sign in to Tolvik to share your changes — nothing is lost', title: WORK_IS_KEPT },
};

const BY_PASSKEY = {
  paused: 'renew with your passkey',
  ended: 'Your Tolvik admin access ended after 12 hours — renew it with your passkey; nothing is lost',
  ending: 'Renew it with your passkey — nothing pauses',
};
const BY_CODE = {
  paused: 'needs your code',
  ended: 'Your Tolvik admin access ended after 12 hours — enter the code from your authenticator app; nothing is lost',
  ending: 'Renew it with your authenticator code — nothing pauses',
};

/**
 * The verb on the button selects the wording: exactly "Renew" means the passkey, and any other
 * verb gets the sentences about the code. Changing that label elsewhere would change the
 * explanation here.
 */
function renewalWords(verb: string): typeof BY_CODE {
  return verb === 'Renew' ? BY_PASSKEY : BY_CODE;
}

/** One company by its name, several by their number. */
function nameOrCount(count: number, [first]: string[], noun: Noun): string {
  // A count of 1 without a name falls back to "1 company", and so does a count of 0.
  return count === 1 && first ? fitName(first) : countOf(Math.max(1, count), noun);
}

/**
 * Returns null for a total of 0, so work of unknown size shows no bar, and caps `done` at the
 * total: 5 of 3 becomes 3 of 3.
 */
function bar({ done, total }: Progress): Progress | null {
  return total > 0 ? { done: Math.min(done, total), total } : null;
}

/**
 * Distinct companies are counted, not jobs. One company with two failed kinds is named with
 * "finish sharing", two companies with the same kind get "the latest copy for 2 companies", and
 * mixed kinds over several companies lose both details. An empty list gives an empty string.
 */
export function jobSentence(jobs: readonly FailedJob[], noun = COMPANIES): string {
  const [first] = jobs;
  if (!first) return '';
  const words = JOB_WORDS[first.job];
  const companies = unique(jobs.map(({ company }) => company)).length;
  const isOneKind = jobs.every(({ job }) => JOB_WORDS[job].noun === words.noun);
  if (companies > 1) {
    const who = countOf(companies, noun);
    return isOneKind ? `Couldn’t ${words.verb} ${words.several} for ${who}` : `Couldn’t finish sharing for ${who}`;
  }
  return isOneKind
    ? `Couldn’t ${words.verb} ${possessive(first.company, JOB_NAME_MAX)} ${words.noun}`
    : `Couldn’t finish sharing ${fitName(first.company, JOB_NAME_MAX)}`;
}

/**
 * Only the part before the first full stop goes into the line; the whole message is kept for the
 * title. A null or empty message means no disk trouble.
 */
function diskRow({ disk }: QuietState): Said | null {
  const [what] = disk?.split('.') ?? [];
  return disk ? { row: 'disk', dot: 'bad', text: `${what} — colleagues’ changes wait`, title: disk } : null;
}

/**
 * The three sign-in states share this row, button and dot, and differ only in the words looked up
 * by state.
 */
function signInRow({ signIn }: QuietState): Said | null {
  if (!signIn) return null;
  return { row: 'signin', dot: 'wine', ...SIGN_IN_WORDS[signIn], action: { kind: 'signin', label: 'Sign in' } };
}

/**
 * Being offline alone is enough for this row; the number of kept changes only picks the wording.
 */
function offlineRow({ online, kept }: QuietState): Said | null {
  if (online) return null;
  return {
    row: 'offline',
    dot: 'off',
    text: kept > 0 ? `Offline — ${countOf(kept, CHANGES)} kept on this Mac` : 'Offline — you can keep working',
    title:
      'You can keep working; everything goes up when you’re back. After 3 days offline, submitting an order, a payment or a decision needs the internet once',
  };
}

function updateRow({ update, kept }: QuietState): Said | null {
  if (!update) return null;
  return {
    row: 'update',
    dot: 'warn',
    text:
      kept > 0 ? `Update required — ${countOf(kept, CHANGES)} kept on this Mac` : 'Update required — sync is paused',
    action: UPDATE,
    title: `This version is below the minimum ${SERVICE_NAME} requires. Your changes stay on this Mac.`,
  };
}

function resumingRow({ resuming, noun }: QuietState): Said | null {
  // Only null means that nothing is being resumed. A 0 still shows the row and is spoken of as 1
  // company.
  if (resuming === null) return null;
  return {
    row: 'resuming',
    dot: 'busy',
    text: `Resuming sync for ${countOf(Math.max(1, resuming), noun)}…`,
    title: 'Your companies are being brought back — you can keep working',
  };
}

function codeRow({ code, noun }: QuietState): Said | null {
  if (!code) return null;
  // `paused` finishes the sentence and `ended` explains it in the title. Both come from the same
  // verb that labels the button, so the words and the button agree.
  const { paused, ended } = renewalWords(code.verb);
  return {
    row: 'code',
    dot: 'warn',
    text: `Sync paused for ${nameOrCount(code.companies, code.names, noun)} — ${paused}`,
    action: { kind: 'code', label: code.verb },
    title: ended,
  };
}

function unverifiedRow({ unverified, noun }: QuietState): Said | null {
  if (!unverified) return null;
  const { companies } = unverified;
  const [first] = companies;
  // With no company named the sentence says "your changes"; one company is named, and several are
  // counted with the apostrophe of the plural.
  const one = first === undefined ? 'your' : possessive(first);
  return {
    row: 'unverified',
    dot: 'bad',
    text: `Can’t verify ${companies.length > 1 ? `${countOf(companies.length, noun)}’` : one} changes — contact Tolvik`,
    action: HELP,
    title: `A change from ${SERVICE_NAME} does not verify — this Mac keeps what it had and applies nothing more; contact Tolvik`,
  };
}

function refusedRow({ refused, noun }: QuietState): Said | null {
  if (!refused) return null;
  const changes = countOf(refused.changes, CHANGES);
  // This case comes first because its remedy is different: an app that is behind is offered the
  // update, while other refusals lead to the help.
  if (refused.registryBehind) {
    return {
      row: 'refused',
      dot: 'warn',
      text: `Update the app to share ${changes} — kept on this Mac`,
      action: UPDATE,
      title: `${SERVICE_NAME} knows newer kinds of change than this version. Nothing is lost.`,
    };
  }
  return {
    row: 'refused',
    dot: 'warn',
    text: `${SERVICE_NAME} didn’t accept ${changes} for ${nameOrCount(refused.companies.length, refused.companies, noun)}`,
    action: HELP,
    title: `Changes ${SERVICE_NAME} refused stay on this Mac — open the list to see why`,
  };
}

/**
 * Counts changes for which a colleague's version stands. The row stays as long as the count isn't
 * 0.
 */
function lostRow({ lost }: QuietState): Said | null {
  if (lost === 0) return null;
  return {
    row: 'lost',
    dot: 'warn',
    text: `Somebody else was first with ${countOf(lost, CHANGES)} of yours`,
    action: HELP,
    title: 'You both changed the same thing, and theirs stands — open the list to send yours again or let it go',
  };
}

function jobRow({ jobs, noun }: QuietState, at: number): Said | null {
  if (jobs.length === 0) return null;
  // The soonest known retry speaks for all jobs. If none has a time, `Math.min` of nothing is
  // Infinity, which the next line turns into "soon".
  const retryAt = Math.min(...jobs.map((job) => job.retryAt).filter(isPresent));
  // A retry time that has been reached or passed is dropped, since "trying again at" must point
  // ahead. With `retryAt` five minutes after noon the line says 12:05 until that moment, then
  // "soon".
  const time = Number.isFinite(retryAt) && retryAt > at ? timeWords(retryAt, at) : null;
  return {
    row: 'job',
    dot: 'warn',
    text: `${jobSentence(jobs, noun)} — trying again ${time ? 'at' : 'soon'}`,
    time,
    action: DETAILS,
    title: 'It failed twice in a row. Nothing is lost — this Mac keeps it and tries again by itself',
  };
}

/**
 * A warning ahead of time, while sharing still works. It ranks below `codeRow`, which speaks once
 * sharing is paused.
 */
function endingRow({ ending }: QuietState): Said | null {
  if (!ending) return null;
  return {
    row: 'ending',
    dot: 'warn',
    text: 'Tolvik admin access ends at',
    time: localTime(ending.at),
    action: { kind: 'code', label: ending.verb },
    title: renewalWords(ending.verb).ending,
  };
}

/**
 * With `only` set the sentence names that company and leaves out the numbers, though the bar still
 * follows them.
 */
function bringingRow({ bringing, noun }: QuietState): Said | null {
  if (!bringing) return null;
  const { only, done, total } = bringing;
  return {
    row: 'bringing',
    dot: 'busy',
    text: only
      ? `Bringing ${fitName(only)} to this Mac`
      : `Bringing your ${noun.many} to this Mac — ${formatCount(done)} of ${formatCount(total)}`,
    progress: bar(bringing),
    action: DETAILS,
    title: `Your companies come down from ${SERVICE_NAME} — the bank is not called. Everything you open is already here.`,
  };
}

/**
 * Covers the time before the first answer. It has to run before `silenceRow`, which takes a null
 * `answeredAt` for silence and would say that the service can't be reached while the first
 * question is still open. Changes that are waiting are spoken of as being sent instead of the
 * check.
 */
function firstAnswerRow(state: QuietState): Said | null {
  if (state.answeredAt !== null || state.failing) return null;
  const text = `Checking with ${SERVICE_NAME}…`;
  return sendingRow(state) ?? { row: 'checking', dot: 'busy', text, title: `Asking ${SERVICE_NAME} what is new` };
}

function silenceRow({ answeredAt, answerWindowMs, kept }: QuietState, at: number): Said | null {
  // The window's end is inclusive: an answer exactly `answerWindowMs` old still counts. By the
  // order of `RULES`, a null `answeredAt` gets here only when `failing` is set.
  if (answeredAt !== null && at - answeredAt <= answerWindowMs) return null;
  const answered = answeredAt === null ? null : timeWords(answeredAt, at);
  const unreachable = { row: 'unreachable', dot: 'off', action: SYNC } as const;
  // Kept changes matter more than the age of the answer, so they pick the sentence and the last
  // answer moves to the title.
  if (kept > 0) {
    return {
      ...unreachable,
      text: `Can’t reach ${SERVICE_NAME} — ${countOf(kept, CHANGES)} kept here`,
      title: answered
        ? `${SERVICE_NAME} last answered at ${answered}. Your changes are kept on this Mac and go up when it does.`
        : `Your changes are kept on this Mac and go up when ${SERVICE_NAME} answers.`,
    };
  }
  if (!answered) {
    const title = 'Nothing is waiting here. It checks again by itself.';
    return { ...unreachable, text: `Can’t reach ${SERVICE_NAME}`, title };
  }
  // Reached only with nothing kept and a known last answer. The text ends in "at" because the time
  // completes it.
  return {
    row: 'stale',
    dot: 'off',
    text: `Last confirmed with ${SERVICE_NAME} at`,
    time: answered,
    action: SYNC,
    title: `${SERVICE_NAME} has not answered for a while. Nothing is lost — it checks again by itself.`,
  };
}

/**
 * Used twice: by `firstAnswerRow` before any answer, and in its own place after `silenceRow`.
 * Coming after silence means that "Sharing…" isn't claimed when the last answer is too old.
 */
function sendingRow({ kept }: QuietState): Said | null {
  if (kept <= 0) return null;
  const title = `Your changes are on their way to ${SERVICE_NAME}`;
  return { row: 'sending', dot: 'busy', text: `Sharing ${countOf(kept, CHANGES)}…`, title };
}

/**
 * The label comes ready-made from the caller. A total of 0, as for work that can't be counted,
 * gives the sentence without a bar.
 */
function workingRow({ working }: QuietState): Said | null {
  if (!working) return null;
  const title = 'Working in the background — you can keep working';
  return { row: 'working', dot: 'busy', text: working.label, progress: bar(working), action: DETAILS, title };
}

/**
 * A single bank gets a button that goes straight to its record through `mcId`. With two or more,
 * no single record would be right, so the button opens the details.
 */
function bankRow({ banks }: QuietState): Said | null {
  const [first, second] = banks;
  if (!first) return null;
  return {
    row: 'bank',
    dot: 'warn',
    text: second
      ? `${countOf(banks.length, BANKS)} need you to authorise again`
      : `${first.bank} for ${fitName(first.company)} needs you to authorise again`,
    action: second ? DETAILS : { kind: 'authorise', label: 'Authorise', mcId: first.mcId },
    title: 'The bank’s permission ran out — authorise it once more and its data comes in',
  };
}

/**
 * Same split between one bank and several as in `bankRow`, but here the banks are named too. The
 * count includes repeats while the names don't: A, B, A, C, D reads "5 banks need a sign-in — A, B
 * and 2 more". The title lists each bank with its company.
 */
function bankSignInRow({ signIns }: QuietState): Said | null {
  const [first, second] = signIns;
  if (!first) return null;
  const each = signIns.map(({ bank, company }) => `${bank} for ${company}`).join(' · ');
  return {
    row: 'banksignin',
    dot: 'warn',
    text: second
      ? `${countOf(signIns.length, BANKS)} need a sign-in — ${bankNames(signIns.map(({ bank }) => bank))}`
      : `${first.bank} for ${fitName(first.company)} needs a sign-in on this Mac`,
    action: second ? DETAILS : { kind: 'authorise', label: 'Sign in', mcId: first.mcId },
    title: `${each} — your work is shared with ${SERVICE_NAME}; these banks have no data on this Mac until you sign in to them.`,
  };
}

/**
 * The fallback when no rule speaks, which is why its return type has no null and it stands outside
 * `RULES`. A colleague's leftover changes alter the words but keep the `ok` dot, since they wait
 * for that colleague and not for this user.
 */
function sharedRow({ answeredAt, left }: QuietState, at: number): Said {
  const reached = `Your changes, documents and records have reached ${SERVICE_NAME}`;
  return {
    row: 'shared',
    dot: 'ok',
    text: left > 0 ? `Shared, but for ${countOf(left, CHANGES)} of a colleague’s` : 'Everything is shared',
    time: answeredAt === null ? null : timeWords(answeredAt, at),
    action: SYNC,
    title:
      left > 0
        ? `${reached}. What a colleague typed on this Mac follows once they sign in here again`
        : `${reached} — Sync asks it again now`,
  };
}

/**
 * The order is the priority: the first rule that answers hides those below it. Some rules also
 * count on their place, as `silenceRow` relies on `firstAnswerRow` having dealt with a first
 * check, and `sendingRow` on an old answer having been caught. Moving an entry can thus make a
 * sentence untrue, not just less prominent.
 */
const RULES: Rule[] = [
  diskRow,
  signInRow,
  offlineRow,
  updateRow,
  resumingRow,
  codeRow,
  unverifiedRow,
  refusedRow,
  lostRow,
  jobRow,
  endingRow,
  bringingRow,
  firstAnswerRow,
  silenceRow,
  sendingRow,
  workingRow,
  bankRow,
  bankSignInRow,
];

/** The one thing that matters most. */
export function bottomLine(state: QuietState, at: number): StatusRow {
  // Once a rule has answered, `??` skips the calls to the remaining ones. A state with both
  // `online: false` and kept changes stops at `offlineRow`, and `sendingRow` is never asked.
  const said = RULES.reduce<Said | null>((found, rule) => found ?? rule(state, at), null) ?? sharedRow(state, at);
  // The nulls come first so that the fields a rule did set override them.
  return { time: null, progress: null, action: null, ...said };
}
