/*
 * Holds the feed's wording to exact text, row by row. The verb, article and tier helpers are
 * checked by themselves first. Whole lines and receipt outcomes follow, both built from one shared
 * phone receipt that the rows extend.
 */
import { expect, test } from 'vitest';
import {
  type ActivityEvent,
  type ActivityReceipt,
  activityTier,
  activityVerb,
  eventLine,
  receiptOutcome,
  withArticle,
} from './activity-words';

/**
 * Both kinds are needed for the event to count as a phone receipt. Rows spread it into a new
 * object, so none changes it for the next.
 */
const phoneReceipt = { kind: 'document.added', payload: { kind: 'varnholt.receipt' } };

// "constructor" is a name that plain objects inherit, so its row shows that the noun table answers
// only for its own keys. The label 7 is not text and gives way to "a bank".
test.each<[string, unknown, string]>([
  ['record.payroll_run.updated', null, 'updated a payroll run'],
  ['record.crew_badge.created', null, 'added a crew badge'],
  ['record.asset.archived', null, 'archived an asset'],
  ['record.constructor.deleted', null, 'removed a constructor'],
  ['document.removed', null, 'added a document'],
  ['sync.paused_again', null, 'sync paused again'],
  ['bank.connection.registered', { label: 'Wise' }, 'connected Wise'],
  ['bank.connection.disconnected', { label: 7 }, 'disconnected a bank'],
  ['ai.model.switched', null, 'now uses another model for reading'],
  ['ai.model.switched', { to: 'm2', task_words: 'Ask', why: 'retired' }, 'now uses m2 for ask — retired'],
])('%s with %j reads as its phrase', (kind, payload, phrase) => {
  expect(activityVerb(kind, payload)).toBe(phrase);
});

test('the article follows the sound of the noun', () => {
  const phrases = ['an owner', 'an umbrella', 'an hour', 'a unit', 'a user', 'a one-off', 'an onerous task'];
  // Cutting the article off leaves a leading space, as in " owner", which withArticle trims before
  // it looks at the first letters.
  expect(phrases.map((phrase) => withArticle(phrase.replace(/^an?/, '')))).toEqual(phrases);
});

test('events fall into tiers by the start of their kind', () => {
  // "notebook.x" begins with "note" but has no dot after it, so it stays out of the people tier.
  expect(['budget.x', 'record.note.created', 'notebook.x'].map(activityTier)).toEqual(['people', 'records', 'system']);
});

// Hyphens turn into spaces for the budget event "Anas-Mac-2" but stay in "anne-marie", because
// linking a document is among the phrases that keep the label as written.
test.each<[ActivityEvent, string]>([
  [phoneReceipt, 'Mossbinder added a receipt'],
  [{ ...phoneReceipt, actorLabel: ' Ana ' }, 'Mossbinder · Ana added a receipt'],
  [{ ...phoneReceipt, actorLabel: 'Varnholt on deck' }, 'Mossbinder on deck added a receipt'],
  [{ kind: 'document.linked', actorLabel: 'anne-marie' }, 'anne-marie linked a document'],
  [{ kind: 'budget.saved', actorLabel: 'Anas-Mac-2' }, 'Anas Mac 2 changed the budget'],
  [{ kind: 'budget.saved', actorLabel: 'ops' }, 'Ops changed the budget'],
  [{ kind: 'budget.saved', actorLabel: 'Tolvik (support)' }, 'Tolvik changed the budget'],
  [{ kind: 'note.added', actorKind: 'lanternwick' }, 'Lanternwick added a note'],
])('the line of %j', (event, line) => {
  expect(eventLine(event)).toBe(line);
});

// Undefined and null differ here: the first gives no text, the second says that the import is
// under way. In the linked row the reason loses its own "linked — ", which would otherwise be said
// twice.
test.each<[ActivityReceipt | null | undefined, string]>([
  [undefined, ''],
  [null, 'Received — importing…'],
  [{ status: 'failed', retrying: true }, 'Not imported yet — download failed · retried automatically'],
  [{ status: 'failed', reason: 'too large' }, 'Not imported — too large'],
  [{ status: 'duplicate', reason: 'already imported' }, 'Already in the invoice library'],
  [
    { status: 'done', match: 'linked', transferId: 'tx-0012345678', reason: 'linked — same day' },
    'Linked to #12345678 — same day',
  ],
  [{ status: 'done', match: 'linked', code: 'credit-note' }, 'Credit note — link it in the invoice library'],
  [{ status: 'done' }, 'In the invoice library for review — no clear match'],
])('the outcome of the receipt %j', (receipt, outcome) => {
  expect(receiptOutcome({ ...phoneReceipt, receipt })).toBe(outcome);
});
