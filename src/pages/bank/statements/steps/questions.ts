/** What the open step asks or tells. */
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { eyebrow, muted, toned } from '#pages/kit/text';
import { ledgerParams } from '#pages/navigation/ledger-link';
import { localDay } from '#shared/days';
import { joinPresent, joinWords } from '#shared/text';
import { counted } from '#shared/written-money';
import { checkRow, option, optionGroup } from '../parts';
import { movementsOn } from '../periods';
import { countUndocumented, storedBankLedger } from '../reads';
import type { StatementBank } from '../records';
import { KEPT_FOR_PAYMENTS, needsDetail } from '../transfer-details';
import { accountWords, bankDataWords, movements } from '../words';
import { askableOf, coveredBanks, type ExtraFormat, type Flow, periodCount } from './draft';
import {
  bankFindings,
  documentsFinding,
  emptyFinding,
  type Finding,
  holderFinding,
  ibanFinding,
  identityFindings,
  packFindings,
  type Remedy,
  VAT_SOURCE,
} from './findings';

export interface Question {
  question: string;
  body: Content;
}

const EXTRA_FILES: readonly { format: ExtraFormat; title: string; sub: string }[] = [
  { format: 'xlsx', title: 'Excel workbook', sub: 'The same rows, to sort and sum' },
  { format: 'csv', title: 'CSV', sub: 'Plain rows for other software' },
];

/**
 * Switching the scope leaves `bankId` alone, so coming back to 'One bank' finds the earlier choice
 * still selected.
 */
export function accountsStep(flow: Flow): Question {
  const { facts, scope } = flow.draft;
  const isCompany = scope === 'company';
  const scopes = [
    option({
      title: 'All banks, one statement',
      sub: `${joinWords(facts.banks.map(({ name }) => name))} together, totals per currency`,
      on: isCompany,
      onClick: () => flow.change({ scope: 'company' }),
    }),
    option({
      title: 'One bank',
      sub: 'A statement of one bank’s accounts',
      on: !isCompany,
      onClick: () => flow.change({ scope: 'bank' }),
    }),
  ];
  const heading = isCompany ? 'Banks on it' : 'Which bank';
  return {
    question: 'Which accounts should it cover?',
    body: [optionGroup('Accounts', scopes, { columns: 2 }), eyebrow(heading), bankOptions(flow, heading)],
  };
}

export function bankStep(flow: Flow): Question {
  return { question: 'Which bank?', body: bankOptions(flow, 'Which bank') };
}

/**
 * With the company scope the options only show what is included: they become ticked check boxes
 * that cannot be pressed. The role of the group changes along with them, from a radio group to a
 * plain one.
 */
function bankOptions(flow: Flow, label: string): HTMLElement {
  const { facts, scope, bankId } = flow.draft;
  const takesAll = scope === 'company';
  const options = facts.banks.map((bank) =>
    option({
      title: bank.name,
      key: `bank-${bank.mc.id}`,
      sub: bankSubline(bank),
      meta: movements(movementsOn(bank.days)),
      kind: takesAll ? 'check' : 'radio',
      on: takesAll || bank.mc.id === bankId,
      disabled: takesAll,
      onClick: () => flow.change({ bankId: bank.mc.id }),
    }),
  );
  return optionGroup(label, options, { role: takesAll ? 'group' : 'radiogroup' });
}

function bankSubline({ accounts, bankAt }: StatementBank): Content {
  const listed = joinPresent(accounts.map(accountWords)) || 'No accounts listed yet';
  return [`${listed} — `, bankAt ? bankDataWords(bankAt) : toned('warn', 'No bank data on this Mac yet')];
}

export function checkStep(flow: Flow): Question {
  const { draft } = flow;
  const holder = holderFinding(draft.facts.holder);
  const question = 'Before you sign, Tolvik checked:';
  const saved = muted(`Saved in ${placeWords(flow)}`);
  // A VAT report leaves early: bank readings, IBANs, documents and extra files concern only the
  // statement.
  if (draft.kind === 'vat') return { question, body: [findingList(flow, [holder, VAT_SOURCE]), saved] };

  const findings = findingList(flow, [...bankFindings(draft, localDay()), holder, ibanFinding(draft)]);
  // Appended on its own because it is an element that may replace itself later, not a finding that
  // is known now.
  findings.append(documentsRow(flow));
  return { question, body: [findings, ...detailsOffer(flow), eyebrow('Files'), fileOptions(flow), saved] };
}

export function packStep(flow: Flow): Question {
  return {
    question: `The ${flow.draft.period.label} close pack`,
    body: [
      findingList(flow, packFindings(flow.draft, localDay())),
      muted(`One folder, named for the period, in ${placeWords(flow)}`),
    ],
  };
}

export function identityStep(flow: Flow): Question {
  const isCard = flow.draft.kind === 'card';
  const closing = isCard
    ? 'The QR opens a page that shows these details and checks they are Tolvik’s — so nobody can slip a wrong IBAN in.'
    : 'No period and no movements — it proves who holds the accounts, as of the day you issue it.';
  return {
    question: isCard ? 'What the card shows' : 'What the certificate confirms',
    body: [findingList(flow, identityFindings(flow.draft)), muted(closing)],
  };
}

function placeWords({ draft }: Flow): string {
  return `Documents › Tolvik › ${draft.facts.companyLabel} — you can pick another place when you sign.`;
}

function findingList(flow: Flow, findings: readonly Finding[]): HTMLElement {
  return el(
    'div',
    { class: 'st-checks' },
    findings.map((finding) => findingRow(flow, finding)),
  );
}

function findingRow(flow: Flow, { state, title, sub, remedies }: Finding): HTMLElement {
  return checkRow(
    state,
    title,
    sub,
    remedies?.map((remedy) => remedyButton(flow, remedy)),
  );
}

/**
 * A period remedy goes through `flow.change`, so the findings are worked out again for the new
 * period.
 */
function remedyButton(flow: Flow, remedy: Remedy): HTMLElement {
  const onClick = () => {
    if (!('tab' in remedy)) return flow.change({ period: remedy.period });
    const { from, to } = flow.draft.period;
    const days = ledgerParams({ dateFrom: from, dateTo: to });
    // Only the reconcile tab is given the period's days; other tabs open without parameters.
    flow.desk.openTab(remedy.tab, remedy.tab === 'reconcile' ? days : {});
  };
  return remedy.isLink ? linkButton(remedy.label, onClick) : button(remedy.label, { size: 'small', onClick });
}

function documentsRow(flow: Flow): HTMLElement {
  const { draft } = flow;
  // Without movements there are no documents to count, so the empty period is reported in place of
  // the search.
  const empty = emptyFinding(draft, localDay());
  if (empty) return findingRow(flow, empty);
  const looking = checkRow('now', 'Looking at the documents…', '\u00a0');
  // Taken before the count starts, so both figures in the finding belong to the same period and
  // banks.
  const rowCount = periodCount(draft);
  const banks = coveredBanks(draft).map(({ mc }) => mc.id);
  // The step is shown at once and the row swapped when the count arrives. If the flow was redrawn
  // meanwhile, the swap touches only the old row, which is no longer on screen.
  void countUndocumented(banks, draft.period).then((count) =>
    looking.replaceWith(findingRow(flow, documentsFinding(count, rowCount))),
  );
  return looking;
}

function detailsOffer(flow: Flow): HTMLElement[] {
  const { draft } = flow;
  const askable = askableOf(draft);
  // Three outcomes: not counted yet gives a hidden placeholder that counts, a count of zero gives
  // no offer, and anything else gives the option below.
  if (!askable) return [offerOnceCounted(flow)];
  const { count, now } = askable;
  if (count === 0) return [];
  const asks = count === 1 ? 'once' : `once for each of the ${count} transfers, one at a time`;
  // With 12 transfers and 5 requests to spare it says 'Only 5'; with none to spare it says 'None',
  // and the option is disabled and shown unticked even if `details` is still set.
  const limit = now < count ? ` ${now > 0 ? `Only ${now}` : 'None'} can be asked about now: ${KEPT_FOR_PAYMENTS}.` : '';
  return [
    eyebrow('Add, if you need it'),
    option({
      kind: 'check',
      title: 'The other bank’s details on each transfer',
      sub: `Bank name, SWIFT and address of whoever you paid or who paid you. The bank is asked ${asks} — only while you are signed in to it. You can stop it; keep the bank closed in your browser meanwhile.${limit}`,
      meta: counted(now, 'ask'),
      on: draft.details && now > 0,
      disabled: now === 0,
      onClick: () => flow.change({ details: !draft.details }),
    }),
  ];
}

/** The offer costs a reading of every movement, which the rest of the step does not wait for. */
function offerOnceCounted(flow: Flow): HTMLElement {
  const { draft, desk } = flow;
  // Read before the wait, so the result is stored with the bank and period it was counted for.
  // `askableOf` compares both and ignores a count made for others.
  const { bankId, period } = draft;
  const place = el('div', { hidden: '' });
  const count = async () => {
    const [rows, left] = await Promise.all([
      storedBankLedger(bankId, { period, signal: desk.surface.signal }),
      bridge.bankRequestsToSpare(bankId),
    ]);
    // The flow was redrawn or left while this was counting, so the result has no place to go and
    // is dropped.
    if (!place.isConnected) return;
    const askable = rows.filter(needsDetail).length;
    // Must be set before `detailsOffer` is called again, which would otherwise return another
    // placeholder and count once more. With 12 transfers and 5 requests left, `now` is 5.
    draft.askable = { ...period, bankId, count: askable, now: Math.min(askable, left) };
    // When the count is zero the list is empty, and replacing with nothing simply removes the
    // placeholder.
    place.replaceWith(...detailsOffer(flow));
    // The sign button names the number of bank requests, which only matters when the details are
    // wanted.
    if (draft.details) flow.paintSummary();
  };
  // Without the offer the statement is as good; should its movements stay unread, signing it says so.
  void count().catch(() => {});
  return place;
}

function fileOptions(flow: Flow): HTMLElement {
  const { also } = flow.draft;
  const toggle = (format: ExtraFormat) => {
    // `delete` tells whether the format was in the set, so one line serves both ways: present is
    // removed, absent is added. The set is changed in place, so `change` needs no answers and only
    // redraws.
    if (!also.delete(format)) also.add(format);
    flow.change();
  };
  // The PDF is part of every issue, so it is shown ticked and locked beside the two files that can
  // be chosen.
  const pdf = option({
    kind: 'check',
    title: 'PDF, signed',
    sub: 'With the QR anyone can check',
    on: true,
    disabled: true,
  });
  const extras = EXTRA_FILES.map(({ format, title, sub }) =>
    option({ kind: 'check', title, sub, on: also.has(format), onClick: () => toggle(format) }),
  );
  return optionGroup('Files', [pdf, ...extras], { columns: 3, role: 'group' });
}
