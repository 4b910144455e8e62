/** The cash forecast and the funding requests of a company that is on the budget's pilot. */
import { CASH_ZOOMS, type CashCall } from '#shared/cash/forecast';
import { CADENCES } from '#shared/company/rules';
import { isDay } from '#shared/days';
import { hasEmailShape } from '#shared/text';
import { isPositiveInteger, type JsonRecord, oneOf, record, text, trimmedOrNull } from '#shared/values';
import type { Actor } from '../budget/budgets';
import type { BudgetPilot } from '../budget/pilot';
import { withTag } from '../budget/routes';
import { requireConfirmation } from '../confirmations';
import type { CompanyCall } from '../network';
import { refuse } from '../refusals';
import { type Desk, type Draft, FundingRequests } from './calls';
import { type ForecastQuery, forecastOf, horizonOf } from './forecast';
import { operatingAccount } from './opening';

/**
 * Connects the forecast and the funding requests to the company's routes. Reading goes through
 * read and changes go through step, and both check the pilot and the caller's rights before the
 * handler runs. The forecast is built with the company's own requests, so money already asked for
 * counts in it. The function hands back the forecast and the requests object for its caller to
 * use.
 */
const NOT_ALLOWED = 2095;
const INVALID = 2889;

/**
 * A draft needs a whole amount above zero, a real day and a forecast hash of 64 lowercase hex
 * digits.
 */
function isDraft(body: JsonRecord): body is JsonRecord & Draft {
  return isPositiveInteger(body.amount_minor) && isDay(body.due_on) && /^[0-9a-f]{64}$/.test(text(body.forecast_sha));
}

/**
 * Leaving out the recipient is allowed and gives undefined, but one that is given must have a
 * well-formed address.
 */
function mailOf(to: unknown) {
  if (to === undefined) return undefined;
  const { email, name } = record(to);
  if (!hasEmailShape(text(email))) refuse(422, INVALID, 'That is not an e-mail address.');
  return { email: text(email), name: trimmedOrNull(name) };
}

export function cashForecastRoutes(desk: Desk, pilot: BudgetPilot) {
  const { budgets } = desk;
  const { network } = budgets;
  const calls = new FundingRequests(desk);
  const forecast = (companyUid: string, query?: ForecastQuery) =>
    forecastOf(budgets, companyUid, calls.of(companyUid), query);

  function read(path: string, answer: (call: CompanyCall) => unknown): void {
    network.companyRoute('GET', path, 'member', (call) => {
      pilot.requirePilot(call);
      // The answers mix budget figures with bank money, so the caller needs both rights.
      if (!call.can('budget.read') || !call.can('txn.read')) refuse(403, NOT_ALLOWED, '');
      return withTag(call, answer(call));
    });
  }

  function step(path: string, take: (call: CompanyCall, by: Actor) => unknown): void {
    network.companyRoute('POST', `budget/cashcalls${path}`, 'member', (call) => {
      pilot.requirePilot(call);
      // An owner can't take these steps even with both rights below, and neither can someone
      // without a membership.
      const isManager = call.membership && call.membership.role !== 'owner';
      if (!isManager || !call.can('budget.edit') || !call.can('payments.execute')) refuse(403, NOT_ALLOWED, '');
      return take(call, budgets.actor(call.company.uid, call.person.uid));
    });
  }

  // The search runs through this company's requests alone, so an id that belongs to another
  // company ends in the 404.
  function named({ company, param }: CompanyCall): CashCall {
    return calls.of(company.uid).find(({ id }) => id === param('id')) ?? refuse(404, 2912, '');
  }

  read('budget/cash', ({ company, query }) =>
    forecast(company.uid, { by: oneOf(query.by, CASH_ZOOMS), cadence: oneOf(query.cadence, CADENCES) }),
  );

  // With its payment request's revision, the list's tag changes when the owner pays.
  read('budget/cashcalls', ({ company: { uid } }) => ({
    items: calls.of(uid).map((call) => ({ ...call, request_rev: calls.paymentRequest(uid, call)?.rev })),
  }));

  step('', async ({ company: { uid }, body }, by) => {
    if (!isDraft(body)) refuse(422, INVALID, '');
    // The currency and rules come from the same place as the forecast's, so the draft names the
    // account that the forecast opens from.
    const { currency, rules } = horizonOf(budgets, uid);
    const account = operatingAccount(network, uid, currency, rules).ref;
    // account stands after the spread, so it replaces any account sent in the body.
    return { cashcall: await calls.draft(uid, { ...body, account }, by) };
  });

  step('/:id/send', async (call, by) => {
    const cashcall = named(call);
    // The confirmation is tied to this request, its amount and its forecast hash. Here
    // approval_record_id carries the amount and fp_v2 the hash, so keep both in step with what is
    // being confirmed.
    const act = {
      kind: 'cashcall.send',
      company_uid: call.company.uid,
      record_id: cashcall.id,
      fp_v2: cashcall.forecast_sha ?? '',
      approval_record_id: cashcall.amount_minor,
      decision: 'sent',
    };
    // This must stay ahead of the sending, which would otherwise go out unconfirmed.
    requireConfirmation(network, call, act, call.body.confirm);
    const request = await calls.send(call.company.uid, cashcall, by, mailOf(call.body.to));
    return { cashcall, request };
  });

  step('/:id/cancel', (call, by) => {
    const cashcall = named(call);
    // A missing or blank reason is refused before the cancelling starts.
    calls.cancel(call.company.uid, cashcall, by, trimmedOrNull(call.body.reason) ?? refuse(422, 2873, ''));
    return { cashcall };
  });

  return { forecast, calls };
}
