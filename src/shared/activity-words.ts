/** The words for an event of a company's activity feed, the same in notifications and on every screen. */
import { SERVICE_NAME } from './addresses';
import { capitalize, joinPresent } from './text';
import { isKeyOf, type JsonRecord, record, text, textOrNull } from './values';

/** What became of a receipt that the crew sent from their phone. */
export type ActivityReceipt = {
  /**
   * "pending", "failed" and "duplicate" have words of their own; any other status is worded as an
   * import by importedOutcome.
   */
  status: string;
  /**
   * Counts only together with the status "failed".
   */
  retrying?: boolean;
  reason?: string | null;
  code?: string | null;
  match?: string | null;
  transferId?: string | null;
};

export type ActivityEvent = {
  kind: string;
  payload?: unknown;
  actorKind?: string | null;
  /**
   * Null or empty lets actorKind decide the name, except on a phone receipt, which goes by the
   * app's name.
   */
  actorLabel?: string | null;
  /** Absent when nobody has looked, null while nothing is known. */
  receipt?: ActivityReceipt | null;
};

/** Screens show what people did prominently and what the system did quietly. */
export type ActivityTier = 'people' | 'records' | 'system';

/** The people tier, as a condition on a `kind` column. */
export const PEOPLE_KINDS_SQL = "(kind LIKE 'note.%' OR kind LIKE 'document.%' OR kind LIKE 'budget.%')";

const PHONE_APP = 'Mossbinder';

/**
 * Each noun brings its article, since activityVerb puts it straight after the verb. A type that is
 * not listed gets its article from withArticle.
 */
const RECORD_NOUN = {
  payment: 'a payment',
  approval: 'an owner’s decision on a payment',
  beneficiary: 'a beneficiary',
  account_profile: 'the account’s profile',
  company_profile: 'the company card',
  budget: 'the budget',
  budget_plan: 'the budget',
  payroll_employee: 'a crew member',
  payroll_contract: 'an employment contract',
  payroll_provider: 'a payroll provider',
  payroll_run: 'a payroll run',
  payroll_payslip: 'a payslip',
  payroll_settlement: 'a payroll settlement',
  payroll_pay_item: 'a pay item',
  payroll_rule_verification: 'a payroll rule check',
  relation: 'an ownership link',
  vessel_particulars: 'the vessel’s particulars',
  asset: 'an asset',
};

/**
 * A verb that is not listed is used as it stands, so "archived" stays "archived".
 */
const RECORD_VERB = { created: 'added', updated: 'updated', deleted: 'removed' };

/**
 * Whole kinds, looked up before the rules that go by a prefix. Fixed phrases are functions too, so
 * that activityVerb can call every entry alike; `satisfies` checks this and still keeps the exact
 * keys for the lookup.
 */
const PHRASES = {
  'note.added': () => 'added a note',
  'note.edited': () => 'edited a note',
  'note.deleted': () => 'removed a note',
  'bank.connection.registered': ({ label }) => `connected ${textOrNull(label) || 'a bank'}`,
  'bank.connection.merged': () => 'combined two connections of the same bank into one',
  'bank.connection.disconnected': ({ label }) => `disconnected ${textOrNull(label) || 'a bank'}`,
  'bank.lease.acquired': () => 'took over the live bank connection',
  'bank.lease.released': () => 'handed back the live bank connection',
  'bank.rows.restored': ({ words }) => textOrNull(words) || 'restored bank details on some rows from a backup',
  'app.error.caught': errorCaught,
  'ai.model.switched': modelSwitched,
} satisfies Record<string, (payload: JsonRecord) => string>;

/** Events whose line keeps the actor's label exactly as it was written. */
const PERSONAL_PHRASES = {
  'note.added': 'added a note',
  'note.edited': 'edited a note',
  'note.deleted': 'removed a note',
  'document.added': 'added a document',
  'document.linked': 'linked a document',
  'category.set': 'set the category',
};

function errorCaught({ id }: JsonRecord): string {
  const reference = textOrNull(id) ? ` (reference ${id})` : '';
  return `caught an unexpected error and kept the app running${reference} — if something looks wrong, quit and reopen it`;
}

function modelSwitched(payload: JsonRecord): string {
  // The readable name wins over the bare identifier. With `||` an empty string is passed over as
  // well as null.
  const model = textOrNull(payload.to_words) || textOrNull(payload.to) || 'another model';
  // Lower case because the word stands inside the sentence: "Ask" gives "for ask".
  const task = textOrNull(payload.task_words)?.toLowerCase() || 'reading';
  return joinPresent([`now uses ${model} for ${task}`, textOrNull(payload.why)], ' — ');
}

export function activityTier(kind: string): ActivityTier {
  // The same three prefixes as in PEOPLE_KINDS_SQL. Change both together, or a query and the
  // screen will disagree on what people did.
  if (/^(note|document|budget)\./.test(kind)) return 'people';
  return kind.startsWith('record.') ? 'records' : 'system';
}

/** "a unit", "an umbrella", "an hour", "a one-off". */
export function withArticle(noun: string): string {
  const word = noun.trim();
  // A "u" before ni, se, su, ti or ro sounds like "you", so "unit" takes "a" and "umbrella" takes
  // "an". The word boundary keeps "one-off" at "a" while "onerous" passes as a vowel.
  const vowelSound = /^([aeio]|u(?!ni|se|su|ti|ro)|hour|honest)/i.test(word) && !/^one\b/i.test(word);
  return `${vowelSound ? 'an' : 'a'} ${word}`;
}

/** What follows the actor's name: "added a payment". */
export function activityVerb(kind: string, payload?: unknown): string {
  // record() gives the phrase an object to take its fields from, even when the payload is null.
  if (isKeyOf(kind, PHRASES)) return PHRASES[kind](record(payload));
  if (kind.startsWith('document.')) return 'added a document';
  if (kind.startsWith('budget.')) return 'changed the budget';

  // The type may hold underscores, the verb may not: "record.payroll_run.updated" gives
  // "payroll_run" and "updated". Without a match both are undefined.
  const [, type, verb] = /^record\.([a-z_]+)\.([a-z]+)$/.exec(kind) ?? [];
  // Kinds outside the record pattern are still readable: "sync.paused_again" becomes "sync paused
  // again".
  if (!type || !verb) return kind.replace(/[._]/g, ' ');
  const noun = isKeyOf(type, RECORD_NOUN) ? RECORD_NOUN[type] : withArticle(type.replaceAll('_', ' '));
  return `${isKeyOf(verb, RECORD_VERB) ? RECORD_VERB[verb] : verb} ${noun}`;
}

/** Tidies a label that a machine wrote, such as a host name, into a name. */
export function activityActor(label: unknown, fallback: string): string {
  const name = text(label).trim();
  if (!name) return fallback;
  if (name.startsWith('Tolvik (')) return 'Tolvik';
  // Only a single word wholly in lower case or digits is capitalized, "ops" to "Ops"; a name with
  // capitals of its own is left alone.
  if (/^[a-z\d]+$/.test(name)) return capitalize(name);
  // Hyphens go only when the whole label is plain letters and digits joined by them. A space or an
  // accented letter anywhere leaves the name as it is.
  return /^[a-z\d]+(-[a-z\d]+)+$/i.test(name) ? name.replaceAll('-', ' ') : name;
}

/** Whether the event is a receipt sent from the crew's phone app. */
export function isVarnholtReceipt({ kind, payload }: ActivityEvent): boolean {
  return kind === 'document.added' && record(payload).kind === 'varnholt.receipt';
}

/**
 * The phone receipt is asked about first, so that its line names the app even when there is a
 * label. After that a label outranks actorKind.
 */
export function eventActor(event: ActivityEvent): string {
  if (isVarnholtReceipt(event)) return phoneActor(event.actorLabel?.trim() ?? '');
  if (event.actorLabel) return event.actorLabel;
  if (event.actorKind === 'lanternwick') return 'Lanternwick';
  return event.actorKind === 'network' ? SERVICE_NAME : 'Quendrill';
}

function phoneActor(label: string): string {
  // A label that already begins with an app name is not given a second one: "Varnholt on deck"
  // becomes "Mossbinder on deck". Any other is put after the name, as in "Mossbinder · Ana".
  if (/^(varnholt|mossbinder)\b/i.test(label)) return label.replace(/^varnholt/i, PHONE_APP);
  return joinPresent([PHONE_APP, label]);
}

/** Who did what, as one line. */
export function eventLine(event: ActivityEvent): string {
  const { kind, payload } = event;
  const who = eventActor(event);
  // Must come before the lookup below: a phone receipt has the kind "document.added" and would
  // read "added a document" there.
  if (isVarnholtReceipt(event)) return `${who} added a receipt`;
  if (isKeyOf(kind, PERSONAL_PHRASES)) return `${who} ${PERSONAL_PHRASES[kind]}`;
  // A label of nothing but spaces gets past eventActor and ends here as the fallback name.
  return `${activityActor(who, 'Tolvik')} ${activityVerb(kind, payload)}`;
}

/** How a phone receipt ended; empty for every other event. */
export function receiptOutcome(event: ActivityEvent): string {
  const { receipt } = event;
  // Undefined leaves before the null test, because only null means that the receipt is still on
  // its way.
  if (!isVarnholtReceipt(event) || receipt === undefined) return '';
  if (receipt === null || receipt.status === 'pending') return 'Received — importing…';

  const { status, reason, retrying } = receipt;
  // Asked before the plain failure, whose words would tell the crew that the receipt is lost while
  // another try is coming.
  if (status === 'failed' && retrying)
    return `Not imported yet — ${reason || 'download failed'} · retried automatically`;
  if (status === 'failed') return `Not imported — ${reason || 'unusable receipt'}`;
  if (status === 'duplicate') {
    // The stock reason only repeats the sentence, so it turns into false and is dropped; any other
    // reason follows the dash.
    return joinPresent(['Already in the invoice library', reason !== 'already imported' && reason], ' — ');
  }
  return importedOutcome(receipt);
}

/**
 * The codes are checked before the match, so a linked credit note still reads as a credit note. A
 * receipt without a match waits for review, with its reason if it has one.
 */
function importedOutcome({ code, match, reason, transferId }: ActivityReceipt): string {
  if (code === 'credit-note') return 'Credit note — link it in the invoice library';
  if (code === 'paid-with-cash') return 'Paid with cash — in the cash book, not on a bank line';
  if (match !== 'linked') return `In the invoice library for review — ${reason || 'no clear match'}`;
  // The last eight characters are enough to show: "tx-0012345678" gives "#12345678".
  const linked = transferId ? `Linked to #${transferId.slice(-8)}` : 'Linked';
  return joinPresent([linked, reason?.replace(/^linked — /, '')], ' — ');
}
