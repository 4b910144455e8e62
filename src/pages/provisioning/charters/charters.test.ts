/*
 * Checks what the charter pages show and send about the money advanced for a charter, from the
 * first payment to the close. `ended` builds the detail of one charter, `week` and `yearOf` the
 * list around it, and each test spreads its changes over these. Many tests turn a whole screen
 * into JSON and search its text; that JSON is one line, so a pattern with `.*` also checks that
 * one thing stands before another. Amounts are in cents: 1_000_000 is €10,000.
 */
import { expect, test } from 'vitest';
import type { CharterCard, CharterYear } from '#core/budget/service/charters';
import type { ApaPayment, ApaState, CharterDetail, TrueUp } from '#shared/provisioning/charter';
import { checklistOf, draftOf } from '#shared/provisioning/close-out';
import { closeScreen } from './close-out/page';
import { openedSheet, statementToSend } from './close-out/sheets';
import { chosenCharter, shownYears, stillToClose } from './hosts/trips';
import { topupPage } from './top-up';
import { charterCards, settlementCell, tripsScreen } from './trips';
import type { ApaFacts } from './words';

/**
 * The clock stands at 15 June 2026, so which charter is past, under way or next does not depend on
 * the day the tests run. Tests that need a restriction replace the null of `notYours` with its
 * reason.
 */
const FACTS: ApaFacts = {
  ...{
    company: 'Aurelia',
    tz: 'UTC',
    today: '2026-06-15',
    now: '2026-06-15T10:00:00Z',
    readAt: '2026-06-15T10:00:00Z',
  },
  ...{ offline: false, notYours: null, notInvoicing: null },
};

/** Ended on 10 June, with €10,000 received and an order of €450 whose bill is to come. */
function ended(): CharterDetail {
  const broker = { name: 'Azure Coast', email: 'broker@example.com' };
  const period = { qzid: 'trip', name: 'Lee', starts_on: '2026-06-03', ends_on: '2026-06-10', charter: { broker } };
  // One account feeds the detail, its draft and its checklist, so that these agree on what was
  // received and what was bought.
  const account = {
    period,
    apa: { period: 'trip', state: 'open', received: [{ minor: 1_000_000, on: '2026-05-20' }] } as const,
    lines: [{ group: 'bar', what: 'AUR-INT-0001 · Cellar', amount_minor: 45_000, evidence: 'estimate' as const }],
    open_orders: [],
  };
  // Written by hand, so these must be changed together with `account`: €10,000 received less €450
  // committed gives the `balance_minor` of 955_000 below.
  const sums = { received_minor: 1_000_000, topups_minor: 0, spent_minor: 0, committed_minor: 45_000 };
  const allowance = { allowance_bp: 0, allowance_minor: 0, allowance_used_minor: 0, low: false, low_bp: 0 };
  // `as const` made the list of payments readonly; spreading it gives the plain array that is
  // passed on, and a separate one for the draft.
  return {
    ...account,
    apa: { ...account.apa, received: [...account.apa.received] },
    orders: [],
    figures: { ...sums, balance_minor: 955_000, ...allowance },
    refund: null,
    statement: null,
    statements: [],
    draft: draftOf({ ...account, apa: { ...account.apa, received: [...account.apa.received] } }),
    checklist: checklistOf({ ...account, apa: null }),
  };
}

// A comma before two digits is a decimal sign, so `450,50` is 45_050, and before three digits it
// parts the thousands, so `1,000` is 100_000. Null and an empty field both fall back to 45_000,
// the amount of the one line that is an estimate, whereas `0` is an answer of its own and holds
// nothing back.
test.for([
  [null, 45_000],
  ['', 45_000],
  ['450,50', 45_050],
  ['1,000', 100_000],
  ['7.5', 750],
  ['0', 0],
  ['four hundred', null],
  ['-5', null],
] as const)('holding back "%s" sends %s', ([holdback, minor]) => {
  const sent = statementToSend(ended(), { ...openedSheet('send'), holdback });
  // `??` and not `||`, since a holdback of 0 must stay 0. Null stands for an input that gives no
  // body.
  expect(sent.body?.holdback_minor ?? null).toBe(minor);
  // A reason is given exactly when nothing can be sent, so the sheet can't refuse in silence.
  expect(Boolean(sent.why)).toBe(minor === null);
});

test('a statement needs an address, and words that fit', () => {
  const sheet = openedSheet('send');
  // Spaces around the address are cut off, and a note of nothing but spaces is sent as null.
  expect(statementToSend(ended(), { ...sheet, email: ' new@example.com ', note: ' ' }).body).toMatchObject({
    email: 'new@example.com',
    note: null,
  });
  expect(statementToSend(ended(), { ...sheet, email: 'nobody' }).why).toBe('The e-mail the link goes to');
  // One character more than the 80 allowed.
  expect(statementToSend(ended(), { ...sheet, holdbackFor: 'x'.repeat(81) }).why).toContain('80 characters or fewer');
});

test('a refund that To Pay has dropped is called so, and can be put back', () => {
  const detail = ended();
  // The refund itself says `due` in both cases below. That its bill is gone can be told from
  // `dropped_refund` alone, which then names the same `bill-1`.
  const refund = { kind: 'refund', minor: 955_000, state: 'due', on: null, matched_on: null, bill: 'bill-1' } as const;
  const apa = { period: 'trip', state: 'acknowledged', refund } as const;
  const shown = (dropped_refund: string | null) =>
    JSON.stringify(closeScreen(FACTS, { ...detail, apa, statement: detail.draft, dropped_refund }, null));
  expect(shown(null)).toMatch(/In To Pay.*"topay"/);
  expect(shown('bill-1')).toMatch(/No longer in To Pay.*"Read why".*"topay".*"put-back"/);
});

test('money is held back for an invoice until a second statement has settled it', () => {
  // The second argument is the amount held back, here the €450 of the estimate.
  const statement = draftOf(ended(), 45_000);
  // The second statement found no actual cost, so the whole €450 goes back.
  const settled = { actual_minor: 0, estimate_minor: 0, refund_minor: 45_000, due_from_charterer_minor: 0 };
  const waits = (...true_ups: TrueUp[]) => {
    const detail = { ...ended(), statement, apa: { period: 'trip', state: 'settled' as const, true_ups } };
    // The year has no charters, so the words can't come from a card of the list. The state is
    // `settled` both times; the wait ends through the second statement.
    return JSON.stringify(tripsScreen(FACTS, yearOf(), detail, null)).includes('until the invoice comes');
  };
  expect([waits(), waits({ ...settled, seq: 2, sent: { at: '', email: '' } })]).toEqual([true, false]);
});

test('a close with nothing to refund promises no bill in To Pay', () => {
  const detail = ended();
  const shown = (state: ApaState, holdback: number) => {
    const apa = { period: 'trip', state } as const;
    return JSON.stringify(closeScreen(FACTS, { ...detail, apa, statement: draftOf(detail, holdback) }, null));
  };
  expect(shown('acknowledged', 45_000)).toContain('Refund in To Pay');
  // After the €450 order, €9,550 is left of the €10,000. Holding back exactly that leaves nothing
  // to refund, though the state is the same as in the check above.
  const whole = shown('acknowledged', 955_000);
  expect(whole).toMatch(/Nothing to refund now.*is Closed when the held-back money is settled.*Go on without a refund/);
  expect(whole).not.toContain('Refund in To Pay');
  expect(shown('settled', 955_000)).not.toContain('Go on without a refund');
});

test('a top-up that comes after the statement is told, since no refund holds it', () => {
  const detail = ended();
  // The request is for €6,000; the payments below carry its number, `AUR-8`.
  const topup_requests = [{ minor: 600_000, at: '', number: 'AUR-8', reference: null, invoice: 8 }];
  const shown = (state: ApaState, paid: number[], due_from_charterer_minor = 0) => {
    const topups = paid.map((minor) => ({ minor, number: 'AUR-8' }));
    const due = { actual_minor: 0, estimate_minor: 0, refund_minor: 0, due_from_charterer_minor };
    const true_ups = [{ ...due, seq: 2, sent: { at: '', email: '' } }];
    const apa = { ...detail.apa, period: 'trip', state, topup_requests, topups, true_ups };
    // The statement is the draft made before any top-up, so what is in `paid` comes on top of what
    // it counted.
    return JSON.stringify(closeScreen(FACTS, { ...detail, apa, statement: detail.draft }, null));
  };
  expect(shown('open', [])).toContain('AUR-8 still asks the charterer for €6,000.00');
  expect(shown('acknowledged', [250_000])).toContain('€2,500.00 came after the statement and is in no refund');
  // What a late bill has left due is theirs to pay.
  expect(shown('true_up_acknowledged', [250_000], 250_000)).not.toContain('after the statement and');
  // With no top-up there is nothing to tell, even though the request is still unpaid.
  expect(shown('acknowledged', [])).not.toContain('in no refund');
});

test('who closes an advance is led to the costs that it does not pay yet, until the statement is sent', () => {
  const detail = ended();
  const open = week('Lee', '2026-06-03', '2026-06-10', { state: 'open' });
  // Searches for the action as it is written in JSON, so it relies on `a` standing before `period`
  // in that object.
  const leads = (screen: object) => JSON.stringify(screen).includes('{"a":"costs","period":"trip"');
  expect(leads(closeScreen(FACTS, detail, null))).toBe(true);
  expect(leads(tripsScreen(FACTS, yearOf(open), detail, null))).toBe(true);
  // A person whose step this is not gets no link to the costs, though the advance is still open.
  expect(leads(closeScreen({ ...FACTS, notYours: 'The captain’s or manager’s step' }, detail, null))).toBe(false);
  const sent = { at: '2026-06-11T09:00:00Z', email: 'broker@example.com' };
  const apa = { period: 'trip', state: 'statement_sent', sent } as const;
  // Once the statement is sent the link is gone, with the costs themselves unchanged.
  expect(leads(closeScreen(FACTS, { ...detail, apa, statement: detail.draft }, null))).toBe(false);
});

test('whoever sends a statement is told of open orders, and of days on which no bank was read', () => {
  const open_orders = [{ order: 'qz:prov:wine', number: 'AUR-INT-0009', amount_minor: 100 }];
  expect(JSON.stringify(closeScreen(FACTS, { ...ended(), open_orders }, null))).toContain('APA: AUR-INT-0009.');
  const shown = (bank_at: string | null) => JSON.stringify(closeScreen(FACTS, { ...ended(), bank_at }, null));
  // The charter ended on 10 June and the bank was last read that same evening, five days before
  // today.
  expect(shown('2026-06-10T22:00:00Z')).toContain('A bank was last read on Wed 10 Jun.');
  // A reading on the day after the end gives no warning, and neither does a charter for which no
  // reading is known.
  for (const at of ['2026-06-11T06:00:00Z', null]) expect(shown(at)).not.toContain('was last read');
  // The same old reading, but a charter that ends today: the warning is not given yet.
  const ahead = { ...ended(), period: { ...ended().period, ends_on: '2026-06-15' }, bank_at: '2026-06-10T22:00:00Z' };
  expect(JSON.stringify(closeScreen(FACTS, ahead, null))).not.toContain('was last read');
});

/**
 * Builds a card whose advance is closed and empty unless `apa` says otherwise. The name is also
 * the `qzid`, so a detail belongs to a card when its period has the card's name as its id.
 */
function week(name: string, starts_on: string, ends_on: string, apa: Partial<CharterCard['apa']>): CharterCard {
  const period = { qzid: name, ref: null, name, status: 'confirmed', starts_on, ends_on, guests: null, crew: null };
  const terms = { fee_minor: null, currency: null, terms: null, broker: { name: null }, crew_food: null };
  return {
    period: { ...period, charter: terms, source: { charter_no: null } },
    apa: apa && {
      state: 'closed',
      currency: 'EUR',
      received_minor: 0,
      topups_minor: 0,
      refund: null,
      second_refund_minor: 0,
      ...apa,
    },
    ...{ week: null, guest_day: null, refund: null },
  };
}

/**
 * The year's sums are all zero whatever cards are passed, so amounts that a test finds on the
 * screen do not come from these sums.
 */
function yearOf(...charters: CharterCard[]): CharterYear {
  const sums = { fees_minor: 0, commission_minor: 0, net_income_minor: 0 };
  const settled = { projected_minor: 0, net_cost_minor: 0 };
  return {
    charters,
    year: { ...sums, ...settled, closed: { count: 0, ...sums } },
    from: { kept_at: null, offline: false },
  };
}

test('the charter under way is chosen, else the next, else the last', () => {
  const past = week('past', '2026-05-01', '2026-05-08', {});
  const now = week('now', '2026-06-10', '2026-06-17', { state: 'open' });
  // A charter whose advance was never started can be chosen too.
  const next = { ...week('next', '2026-07-01', '2026-07-08', {}), apa: null };
  const chosen = (...charters: CharterCard[]) => chosenCharter({ charters }, FACTS.today)?.period.name;
  // The cards are passed out of order, so the dates must decide and not the place in the list.
  expect(chosen(next, now, past)).toBe('now');
  expect(chosen(past, next)).toBe('next');
  // With nothing under way or ahead, the one that ended last is taken: 27 May comes after 8 May.
  expect(chosen(past, week('later', '2026-05-20', '2026-05-27', {}))).toBe('later');
});

test('in January the advances that are still to close from December stay in the list', () => {
  const open = week('Harcourt', '2025-12-27', '2025-12-31', { state: 'open' });
  const settled = week('Moreau', '2025-12-20', '2025-12-24', { state: 'true_up_sent' });
  const closed = week('Adair', '2025-12-01', '2025-12-05', { state: 'closed' });
  const earlier = stillToClose({ charters: [open, closed, settled] });
  // The closed one drops out, while `true_up_sent` still counts as open. The rest are sorted by
  // date: Moreau of 20 December moves before Harcourt of 27 December, though passed after it.
  expect(earlier.map(({ period }) => period.name)).toEqual(['Moreau', 'Harcourt']);
  const screen = JSON.stringify(
    tripsScreen(FACTS, yearOf(week('a', '2026-05-01', '2026-05-08', {})), null, null, { earlier }),
  );
  expect(screen).toContain('Still to close from 2025 · 2');
});

test('a charter that was cancelled after its advance came is listed apart, and its page says so', () => {
  // Cancelled charters have a list of their own beside `charters`, which is empty here, so Nilsson
  // can't be found among the ordinary ones.
  const year = { ...yearOf(), cancelled: [week('Nilsson', '2026-07-01', '2026-07-08', { state: 'open' })] };
  const { cancelled } = shownYears(year, { before: null, next: null }, FACTS.today);
  const screen = tripsScreen(FACTS, year, null, null, { cancelled });
  expect(JSON.stringify(screen)).toMatch(/Cancelled, still to close · 1.*Nilsson/);
  const detail = ended();
  const page = closeScreen(FACTS, { ...detail, period: { ...detail.period, status: 'cancelled' } }, null);
  expect(JSON.stringify(page.chips)).toContain('Charter cancelled');
  // Something may have been bought for it before.
  expect(JSON.stringify(page.body)).toContain('"What the APA pays…"');
});

test('in December the charters of January are listed too, and over New Year those of both years', () => {
  // This charter runs over New Year, until 3 January.
  const december = yearOf(week('Moreau', '2025-12-27', '2026-01-03', { state: 'open' }));
  const january = yearOf(week('Adair', '2026-01-10', '2026-01-17', { state: 'open' }));
  const before = shownYears(december, { before: null, next: january }, '2025-12-20');
  expect(before).toEqual({ year: december, earlier: [], later: january.charters, cancelled: [] });
  // On 2 January the year asked for is 2026, with 2025 as the one before, and still the answer
  // equals that of December: 2025 stays the year shown and the charters of 2026 come as `later`.
  expect(shownYears(january, { before: december, next: null }, '2026-01-02')).toEqual(before);
  expect(JSON.stringify(tripsScreen(FACTS, december, null, null, before))).toMatch(/Charters 2026 · 1.*Adair/);
});

test('advances of different currencies are never added', () => {
  // The top-up is told beside the €1,000 and not within it, so the sum on the screen must not
  // become €1,050.
  const euros = week('a', '2026-05-01', '2026-05-08', { received_minor: 100_000, topups_minor: 5_000 });
  const dollars = week('b', '2026-05-20', '2026-05-27', { received_minor: 200_000, currency: 'USD' });
  const screen = JSON.stringify(tripsScreen(FACTS, yearOf(euros, dollars), null, null).body);
  expect(screen).toContain('APA received this year €1,000 and US$2,000 (top-ups €50).');
  expect(screen).toContain('over the 2 charters, plus a’s €50 top-up.');
  // The sum names an advance that is in it, and none of next year's.
  const own = { ...ended(), period: { ...ended().period, qzid: 'a' } };
  // The first detail has the id of card `a`, so its advance is part of the sum and is named. The
  // second keeps the id `trip`, which no card of this year has.
  const shown = [own, ended()].map((detail) => tripsScreen(FACTS, yearOf(euros, dollars), detail, null));
  expect(shown.map((each) => JSON.stringify(each).includes('(Lee’s €10,000 on'))).toEqual([true, false]);
});

test('goods that came without their bill are not told as spent and as committed', () => {
  const open = week('trip', '2026-06-03', '2026-06-10', { state: 'open' });
  const notes = (detail: CharterDetail) => JSON.stringify(tripsScreen(FACTS, yearOf(open), detail, null).body);
  // The closing quotation mark is part of the check: the note ends there, without a second
  // sentence that would tell the same €450 as committed.
  expect(notes(ended())).toContain('"€450 spent."');
  const detail = ended();
  const open_orders = [{ order: 'qz:prov:next', number: 'AUR-GAL-0002', amount_minor: 20_000 }];
  // 65_000 is the €450 of the goods that came plus the €200 of the open order. As the €450 is told
  // as spent, €200 is what may be called committed.
  const figures = { ...detail.figures, committed_minor: 65_000 };
  expect(notes({ ...detail, open_orders, figures })).toContain('€450 spent. €200 is committed (AUR-GAL-0002).');
});

test('a settled advance tells of its refund, and an open one of what is left', () => {
  const refund = {
    kind: 'refund',
    minor: 90_000,
    state: 'matched',
    on: '2026-06-12',
    matched_on: '2026-06-14',
  } as const;
  const topup = { number: null, reference: null, on: null };
  const open = week('trip', '2026-06-03', '2026-06-10', { state: 'open' });
  // The date shown is that of the match, 14 June, and not the 12 June of the refund itself.
  expect(settlementCell({ ...open, refund: { ...refund, bill: null, topup } }, null)).toBe(
    'refund €900.00 matched Sun 14 Jun',
  );
  // The first date is that of the payment received, and the amounts are those of the detail's
  // figures.
  expect(settlementCell(open, ended())).toBe('from Wed 20 May · €9,550 left · €450 committed');
  // The card alone has no balance, so without its detail an open advance leaves the cell empty.
  expect(settlementCell(open, null)).toBe('');
  expect(settlementCell({ ...open, apa: null }, null)).toBe('not started');
});

test('what was left at the close stays as the statement has it', () => {
  const { draft: statement, ...detail } = ended();
  const shown = (changes: object) =>
    JSON.stringify(charterCards(FACTS, { ...detail, draft: statement, ...changes }, []));
  expect(shown({})).toContain('["APA left"],"v":["€9,550"]');
  // Later figures that differ from the statement's: a top-up of €700 and a balance of €10,000. The
  // closed cards must still show €10,000 received and €9,550 left.
  const figures = { ...detail.figures, topups_minor: 70_000, balance_minor: 1_000_000 };
  const closed = shown({ figures, statement });
  expect(closed).toContain('["Received"],"v":["€10,000"]');
  expect(closed).toContain('["Left at the close"],"v":["€9,550"]');
});

test('what a close leaves due is asked for, whatever was asked and paid during the charter', () => {
  const asked = { at: '2026-06-05T10:00:00Z', number: 'AUR-0001', reference: 'QZ-1', invoice: 1, minor: 50_000 };
  const paid = { minor: 50_000, on: '2026-06-06', reference: 'QZ-1' };
  // €11,500 of costs against €10,000 received leaves €1,500 due, the starting point for the
  // amounts below.
  const lines = [{ group: 'fuel', what: 'Gasoil', amount_minor: 1_150_000, evidence: 'receipt' as const }];
  const apa = { period: 'trip', state: 'open' as const, received: [{ minor: 1_000_000 }], topup_requests: [asked] };
  /** `counted` of the top-ups had come when the statement was made. */
  const shown = (topups: ApaPayment[], counted: ApaPayment[]) => {
    const detail = { ...ended(), lines, apa: { ...apa, topups } };
    // The statement knows the counted top-ups and the detail knows all of them. What the two lists
    // differ by has come since the close and lowers what is still due.
    const statement = draftOf({ ...detail, apa: { ...apa, topups: counted } });
    const { chips, body } = topupPage(FACTS, { ...detail, draft: null, statement, statements: [statement] });
    return JSON.stringify([chips, body]);
  };
  // The €500 that are still to come are not all that is due.
  expect(shown([], [])).toContain('Ask for €1,000');
  // The €500 asked for earlier is unpaid, so €1,500 is due while the new request is for the €1,000
  // that no request covers.
  expect(shown([], [])).toContain('Top-up due · €1,500');
  expect(shown([], [])).not.toContain('is made');
  // The €500 came after the statement: €1,500 less €500 leaves €1,000 to ask for, and the earlier
  // payment must not pass for the whole.
  const rest = shown([paid], []);
  expect(rest).toContain('Ask for €1,000');
  expect(rest).not.toMatch(/is made|The broker paid/);
  const settled = shown([paid, { ...paid, minor: 100_000 }], []);
  expect(settled).toContain('the €1,500 joined the APA');
  expect(settled).toContain('Top-up paid · €1,500');
  // Here the €500 was already counted at the close, so the statement itself is short by €1,000.
  // The old request, though paid, must not be taken for a new one.
  const again = shown([paid], [paid]);
  expect(again).toContain('Ask for €1,000');
  expect(again).toContain('Asking makes it.');
  expect(again).not.toContain('is made');
  // Carries no reference, so it matches no request, and still it covers the remaining €1,000.
  const unasked = { minor: 100_000, on: '2026-06-12' };
  expect(shown([paid, unasked], [paid])).toContain('Nothing is due');
});

test('what late bills cost beyond the money held back is asked for until the charterer has paid it', () => {
  const detail = ended();
  const statement = { ...draftOf(detail), holdback_minor: 45_000 };
  // The late bill costs €500 and €450 was held back, so €50 is due from the charterer.
  const late = { actual_minor: 50_000, estimate_minor: 0, refund_minor: 0, due_from_charterer_minor: 5000 };
  const true_ups = [{ ...late, seq: 2, sent: { at: '', email: '' } }];
  const shown = (topups: { minor: number }[]) => {
    const apa = { ...detail.apa, period: 'trip', state: 'true_up_acknowledged', topups, true_ups } as const;
    return JSON.stringify(closeScreen(FACTS, { ...detail, apa, statement, statements: [statement] }, null));
  };
  expect(shown([])).toMatch(/€50\.00 is due from the charterer.*Ask for €50/);
  expect(shown([{ minor: 5000 }])).toContain('€50.00 came from the charterer');
  // Once the €50 has come, the button must go, or it would be asked for twice.
  expect(shown([{ minor: 5000 }])).not.toContain('Ask for');
});

test.each([
  ['Mark statement 2 acknowledged…', ['true_up_sent']],
  ['No bill is coming…', ['settling', 'settled']],
])('"%s" is offered in its turn', (label, states) => {
  const offers = (state: ApaState) => {
    const detail = ended();
    // Money has to be held back, as both offers concern what happens to it after the first
    // statement.
    const statement = { ...draftOf(detail), holdback_minor: 45_000 };
    const apa = { ...detail.apa, period: 'trip', state };
    const { body } = closeScreen(FACTS, { ...detail, apa, statement, statements: [statement] }, null);
    return JSON.stringify(body).includes(label);
  };
  const all = ['acknowledged', 'settling', 'settled', 'true_up_sent', 'true_up_acknowledged', 'closed'] as const;
  // The filter keeps the order of `all`, so the expected states must be listed in that order.
  // Comparing the whole list also proves that the other states do not make the offer.
  expect(all.filter(offers)).toEqual(states);
});
