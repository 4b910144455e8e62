/** The operations of the first budget and of budget v2. Their own work is to decide who may call what. */

import type { Operations, Sender } from '#bridge/operations';
import { type Refusal, refusal } from '#core/base/refusal';
import { assertCan, assertReader, canAct } from '#core/identity/access';
import { currentPersonUid } from '#core/identity/session-store';
import { decideMoveWithKey } from '#core/payments/inbox/decide-move';
import { proposedOrder } from '#core/provisioning/bills/matching';
import { primaryOf } from '#core/store/companies';
import { get } from '#core/store/managed-clients';
import type { Ability } from '#shared/abilities';
import type { LineBody, LineMatch, PlanProfile, PlanUse, SeasonWindow } from '#shared/budget/plan/records';
import { isDay } from '#shared/days';
import {
  idOf,
  integerOrNull,
  isPresent,
  type JsonRecord,
  oneOf,
  record,
  recordOrNull,
  text,
  texts,
  trimmedOrNull,
} from '#shared/values';
import { assertBudgetReader, mayReadBudget, passesThrough } from './access';
import { advanceCosts, chargeAdvance } from './advance-costs';
import { type AskedBill, billBudget } from './bill-check';
import type { Granularity } from './by-category/calendar';
import { type CategoryPlan, checkedYear, getPlan, savePlan } from './by-category/plans';
import { buildReport } from './by-category/report';
import { suggest } from './by-category/spend';
import { addEmptyLine } from './edits/new-line';
import { saveLine, saveMatch, saveNote, savePhasing, saveUse } from './edits/save';
import { readyToPropose } from './edits/write-line';
import type { ReportOptions } from './inputs';
import {
  approve,
  askChanges,
  comments,
  type MoveAsk,
  type MoveDecision,
  moveMoney,
  propose,
  revise,
} from './network/client';
import { offList } from './network/pilot';
import { BUDGET_CODES } from './network/refusals';
import { marketFor, seed, seedStart } from './seeding/seed';
import { addComment, commentCounts, migrateCarried, movements, planDetail, report, stateNow } from './service';
import { charters } from './service/charters';

type Handler<Rest extends unknown[], Answer> = (mcId: number, fiscalYear: number, ...rest: Rest) => Answer;

function company(id: unknown): number {
  return primaryOf(idOf(id));
}

/** A year that is no whole number is 0, for which nobody has a plan. */
function yearOf(year: unknown): number {
  return integerOrNull(year) ?? 0;
}

/** For a person who may read or edit the budget, whether budget v2 is on or not. */
function reading<Rest extends unknown[], Answer>(handler: Handler<Rest, Answer>) {
  return (_sender: Sender, id: number, year: number, ...rest: Rest): Answer => {
    assertBudgetReader(company(id));
    return handler(company(id), yearOf(year), ...rest);
  };
}

/** For a person with the ability, while budget v2 is on for the company. */
function writing<Rest extends unknown[], Answer>(ability: Ability, handler: Handler<Rest, Answer>) {
  return (_sender: Sender, id: number, year: number, ...rest: Rest): Answer | Refusal => {
    assertCan(company(id), ability);
    return offList(company(id)) ?? handler(company(id), yearOf(year), ...rest);
  };
}

function reportOptionsOf({ asOf, basis, season }: JsonRecord): ReportOptions {
  if (isPresent(asOf) && !isDay(asOf)) throw new Error('A report is made as of a calendar day.');
  return { asOf: isDay(asOf) ? asOf : null, basis: oneOf(basis, ['paid', 'incurred']), season: trimmedOrNull(season) };
}

function moveOf({ from, to, amount_minor, reason, move }: JsonRecord): MoveAsk {
  const amount = integerOrNull(amount_minor) ?? 0;
  return { from: text(from), to: text(to), amount_minor: amount, reason: text(reason), move: text(move) };
}

function billOf(bill: JsonRecord): AskedBill {
  return {
    id: trimmedOrNull(bill.id),
    amountMinor: integerOrNull(bill.amountMinor) ?? 0,
    currency: text(bill.currency),
    date: trimmedOrNull(bill.date),
    payee: trimmedOrNull(bill.payee),
    category: trimmedOrNull(bill.category),
    line: trimmedOrNull(bill.line),
    state: trimmedOrNull(bill.state),
    period: trimmedOrNull(bill.period),
    order: trimmedOrNull(bill.order),
    landed: trimmedOrNull(bill.landed),
  };
}

/** A bill that names no order is asked about as a bill of the order proposed for it, if one can be found. */
async function budgetOfBill(mcId: number, bill: AskedBill) {
  const order = bill.order ?? (await proposedOrder(mcId, bill).catch(() => null));
  return billBudget(mcId, { ...bill, order });
}

type PlanToSave = Pick<CategoryPlan, 'fiscalYear' | 'currency' | 'lines'> & Partial<CategoryPlan>;

export const budgetOperations = {
  budgetGetPlan: (_sender: Sender, id: number, year: number) => getPlan(company(id), yearOf(year)),
  budgetSavePlan(_sender: Sender, id: number, plan: PlanToSave & { opened?: PlanToSave }) {
    assertCan(company(id), 'budget.edit');
    if (!get(company(id))) throw new Error('This company is not on this Mac.');
    return savePlan(company(id), plan);
  },
  budgetSuggest: (_sender: Sender, id: number, year: number) => suggest(company(id), checkedYear(year)),
  budgetReport: (_sender: Sender, id: number, year: number, grouping?: Granularity) =>
    buildReport(company(id), checkedYear(year), oneOf(grouping, ['year', 'quarter']) ?? 'month'),

  budget2State: (_sender: Sender, id: number) => stateNow(company(id)),
  budget2Report: reading((mcId, year, options?: ReportOptions) => report(mcId, year, reportOptionsOf(record(options)))),
  budget2Plan: reading(planDetail),
  budget2Movements: reading((mcId, year, line: string) => {
    assertReader(mcId, 'txn.read');
    return movements(mcId, year, text(line));
  }),
  budget2Charters: reading(charters),
  budget2Migrate: reading(migrateCarried),
  budget2BillBudget(_sender: Sender, id: number, bill: AskedBill) {
    return mayReadBudget(company(id)) ? budgetOfBill(company(id), billOf(record(bill))) : null;
  },

  budget2Comments: reading((mcId, year, line: string) => comments(mcId, year, text(line))),
  budget2CommentCounts: reading(commentCounts),
  budget2Comment: reading(async (mcId, year, line: string, words: string) => {
    if (passesThrough(mcId)) {
      return refusal(
        'A Tolvik admin passing through reads the thread but does not write in it',
        BUDGET_CODES.ownerOnly,
      );
    }
    return offList(mcId) ?? addComment(mcId, year, text(line), text(words));
  }),

  budget2SaveLine: writing(
    'budget.edit',
    (mcId, year, line: string | null, body: Partial<LineBody> | null, opened: Partial<LineBody> | null = null) => {
      const change = isPresent(body) ? record(body) : null;
      return saveLine(mcId, year, isPresent(line) ? text(line) : null, change, recordOrNull(opened));
    },
  ),
  budget2AddLine: writing(
    'budget.edit',
    (mcId, year, head: string | null, name?: string | null, category?: string | null) =>
      addEmptyLine(mcId, year, trimmedOrNull(head), trimmedOrNull(name), trimmedOrNull(category)),
  ),
  budget2Note: writing('budget.edit', (mcId, year, line: string, note: string, opened?: LineBody['variance_note']) =>
    saveNote(mcId, year, text(line), { note: text(note), by: currentPersonUid() ?? 'this-mac', opened }),
  ),
  budget2Match: writing('budget.edit', (mcId, year, line: string, match?: LineMatch, opened?: LineMatch | null) =>
    saveMatch(mcId, year, text(line), record(match), opened),
  ),
  budget2SaveUse: writing('budget.edit', (mcId, year, use?: PlanUse, opened?: PlanUse | null) =>
    saveUse(mcId, year, record(use), recordOrNull(opened)),
  ),
  budget2SavePhasing: writing(
    'budget.edit',
    (mcId, year, phasing: number[] | null, season?: SeasonWindow | null, opened?: number[] | null) => {
      const window = season ? { from: text(season.from), to: text(season.to) } : null;
      return savePhasing(mcId, year, phasing ?? null, window, opened);
    },
  ),

  budget2AdvanceCosts: reading((mcId, year, period: string) => {
    assertReader(mcId, 'txn.read');
    return advanceCosts(mcId, year, text(period));
  }),
  budget2ChargeAdvance: writing('budget.edit', (mcId, year, period: string, targets: string[], charged: boolean) =>
    chargeAdvance(mcId, year, text(period), texts(targets), charged === true),
  ),

  budget2SeedStart: reading((mcId, year) => seedStart(mcId, checkedYear(year))),
  budget2Market: (_sender: Sender, profile: PlanProfile | null, year: number) =>
    marketFor(record(profile), checkedYear(year)),
  budget2Seed(
    _sender: Sender,
    id: number,
    year: number,
    ask: { profile?: PlanProfile; use?: PlanUse; from?: string; empty?: boolean; dry?: boolean },
  ) {
    const isDry = Boolean(record(ask).dry);
    if (isDry) assertBudgetReader(company(id));
    else assertCan(company(id), 'budget.edit');
    return (
      (isDry ? null : offList(company(id))) ?? seed(company(id), checkedYear(year), { ...record(ask), dry: isDry })
    );
  },

  budget2Propose: writing(
    'budget.edit',
    (mcId, year, note?: string) => readyToPropose(mcId, year) ?? propose(mcId, year, text(note)),
  ),
  budget2Approve: writing('budget.approve', (mcId, year, version: number, fingerprint: string) =>
    approve(mcId, year, integerOrNull(version) ?? 0, text(fingerprint)),
  ),
  budget2Changes: writing('budget.approve', (mcId, year, comment: string, line?: string | null) =>
    askChanges(mcId, year, text(comment), trimmedOrNull(line)),
  ),
  budget2Revise: writing('budget.edit', (mcId, year, reason: string) => revise(mcId, year, text(reason))),
  budget2Move(_sender: Sender, id: number, year: number, move: MoveAsk) {
    if (!canAct(company(id), 'prov.manage')) assertCan(company(id), 'budget.edit');
    return offList(company(id)) ?? moveMoney(company(id), yearOf(year), moveOf(record(move)));
  },
  budget2DecideMove: writing('budget.edit', (mcId, year, move: string, decision: MoveDecision, note?: string | null) =>
    decideMoveWithKey(mcId, year, text(move), decision === 'apply' ? 'apply' : 'decline', trimmedOrNull(note)),
  ),
} satisfies Operations;
