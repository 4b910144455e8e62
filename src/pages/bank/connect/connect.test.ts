/*
 * Pins down the decisions and wording behind the connect sheets by calling their model functions
 * directly, with no sheet opened and no bridge involved. The small builders supply a complete,
 * neutral value, so a case names only the facts that its outcome depends on. Several tables pair
 * neighbouring cases that differ in one fact, which shows which fact takes precedence when more
 * than one applies. A change to the order of tests inside a model function is therefore likely to
 * show up here first.
 */
import { expect, test } from 'vitest';
import { connectorBank, connectSheetShows, type ShownStatus, statusView } from './connector/model';
import { type BankIdentifyOffer, identifyPlan, identifyWords, type Match, planWords } from './identify-model';
import { channelWords, connectedWords } from './login/model';
import { clientIdCaption, FRESH_GUIDE, stepOf } from './revolut-guide/model';

/**
 * A configured Revolut bank that is not connected. The facts are spread last, so a case can
 * override any default.
 */
const status = (facts: Partial<ShownStatus>): ShownStatus => ({
  kind: 'revolut',
  configured: true,
  connected: false,
  environment: null,
  detail: null,
  expiresAt: null,
  ...facts,
});

/**
 * The uid is the name in lower case, which is why the hint 'bora' in the plans below points at
 * BORA.
 */
const match = (name: string): Match => ({ uid: name.toLowerCase(), name, assurance: 'name' });
const [ALBA, BORA] = [match('Alba'), match('Bora')];
/**
 * By default no company matches, so a case adds just the lists and flags it is about.
 */
const offer = (facts: Partial<BankIdentifyOffer>): BankIdentifyOffer => ({
  status: 'none',
  offered: [],
  preselect: null,
  cannotHold: [],
  inReview: [],
  reasons: [],
  supportEmail: 'help@example.com',
  ...facts,
});

test('the login names how the code came, and what became of the login', () => {
  // Case and outer spaces are ignored, an unknown channel keeps its own spelling, and null adds
  // nothing. The results start with a space because they are appended to a sentence.
  const channels = [' NATIVEAPP ', 'e-mail', 'Pigeon', null];
  expect(channels.map(channelWords)).toEqual([' to your Tolvik app', ' by email', ' via Pigeon', '']);
  // Two shortcomings of one successful login are told together: the company is unchecked, and
  // saving failed with its own reason.
  expect(connectedWords({ status: 'ok', standing: 'unknown', saved: { state: 'not_saved', error: 'Offline.' } })).toBe(
    'Bank connected · not checked against the company yet — but your login was not saved: Offline.',
  );
});

// Keys typed by the person lead to the guide until authorisedAt is set or authorising is needed.
// The last two rows differ only in the open guide: a running check does not take it away.
test.each<[Partial<ShownStatus>, boolean, string]>([
  [{ setupByTolvik: true, setupByYou: true }, false, 'guide'],
  [{ setupByTolvik: true, setupByYou: true, authorisedAt: 1 }, false, 'sheet'],
  [{ setupByTolvik: true }, true, 'sheet'],
  [{ connected: true }, true, 'sheet'],
  [{ needsAuthorise: true, setupByTolvik: true, setupByYou: true }, false, 'sheet'],
  [{ configured: false, checking: true }, false, 'checking'],
  [{ configured: false, checking: true }, true, 'guide'],
])('Revolut with %o, the guide open: %s, shows the %s', (facts, isGuideOpen, shown) => {
  expect(connectSheetShows(true, status(facts), isGuideOpen)).toBe(shown);
});

test('only a consent bank is authorised, and only keys typed here can be forgotten', () => {
  const revolut = connectorBank({ kind: 'revolut', label: '', auth: 'oauth' });
  const wise = connectorBank({ kind: 'wise', label: '', auth: 'token' });
  // Keys held by Tolvik cannot be forgotten here, and a consent bank that is not connected asks
  // for approval.
  expect(statusView(status({ setupByTolvik: true }), revolut)).toMatchObject({
    mode: 'authorise',
    offersForget: false,
  });
  // A token bank has no approval step, so its button says done although it is not connected.
  expect(statusView(status({}), wise)).toMatchObject({ mode: 'done', offersForget: true });
  expect(statusView(null, wise)).toMatchObject({ mode: 'ask', isChecking: false });
});

test('a malformed text over a saved Client ID keeps the step, and otherwise is called out', () => {
  // The same malformed text serves both cases. Only the saved Client ID lets the step move on to
  // authorising.
  const typed = { ...FRESH_GUIDE, wentToRevolut: true, clientId: 'no id' };
  expect(stepOf({ ...typed, clientIdSaved: true })).toBe('authorise');
  expect(stepOf(typed)).toBe('clientId');
  expect(clientIdCaption(typed).isBad).toBe(true);
});

// A hint alone yields no plan; it only weighs companies that are offered. With one offered, a
// different hint means a switch. With two, a hint that names one settles it, and any other leaves
// the choice to the person.
test.each<[Partial<BankIdentifyOffer>, object]>([
  [{ hint: 'alba' }, { kind: 'none' }],
  [{ offered: [ALBA] }, { kind: 'attach', company: ALBA }],
  [
    { offered: [ALBA], hint: 'bora' },
    { kind: 'switch', company: ALBA },
  ],
  [
    { offered: [ALBA, BORA], hint: 'bora' },
    { kind: 'attach', company: BORA },
  ],
  [{ offered: [ALBA, BORA], hint: 'other' }, { kind: 'choose' }],
])('the plan for an identified bank: %#', (facts, plan) => {
  expect(identifyPlan(offer(facts))).toEqual(plan);
});

test('a bank without a match says the most telling reason', () => {
  // planWords is asked first and identifyWords fills in where it has nothing to say.
  const titleOf = (facts: Partial<BankIdentifyOffer>) =>
    (planWords({ kind: 'none' }, offer(facts), 'Bank') ?? identifyWords(offer(facts), 'Bank')).title;
  // The cases show the precedence: a named holder beats the general pending words, a company in
  // review beats a holder, and an unknown status beats pending.
  expect(titleOf({ pending: true })).toContain('a company you don’t manage');
  expect(titleOf({ pending: true, cannotHold: [ALBA] })).toBe('This Bank account is Alba’s');
  expect(titleOf({ cannotHold: [ALBA], inReview: [BORA] })).toContain('Waiting for Tolvik');
  expect(titleOf({ pending: true, status: 'unknown' })).toBe('Bank gave nothing to compare');
});

test.each<Partial<BankIdentifyOffer>>([{ status: 'review' }, { cannotHold: [ALBA] }, { status: 'unknown' }])(
  'a bank that was added first and that no company takes is not said to stay here: %o',
  (facts) => {
    // The same facts are worded twice. Only `pending` turns the promise that the bank stays into
    // the statement that nothing is kept.
    expect(identifyWords(offer(facts), 'Bank').body).toContain('It stays on this Mac only.');
    expect(identifyWords(offer({ ...facts, pending: true }), 'Bank').body).toContain(
      'Nothing of it is kept on this Mac.',
    );
  },
);
