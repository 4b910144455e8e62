/** What waits for the person in all their companies, and what was decided today. */
import { log } from '#core/base/log';
import { knownTimeZone, serverReport } from '#core/budget/network/client';
import { currentYear } from '#core/budget/store';
import { accessOf } from '#core/identity/access';
import { currentPersonUid, loadSession } from '#core/identity/session-store';
import { NeedsSignIn, SIGN_IN_FIRST } from '#core/network/errors';
import { isOnline } from '#core/network/installation';
import { myDepartment } from '#core/provisioning/members';
import { orderFingerprint } from '#core/provisioning/orders/approval';
import { zoneOf } from '#core/provisioning/state';
import { orderOf } from '#core/provisioning/store/records';
import { companyUidOf } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { arrivedBy } from '#shared/bills/words';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { compareText, joinPresent } from '#shared/text';
import { isUuid } from '#shared/values';
import { dayLong } from '#shared/written-days';
import { orderBook } from '../to-pay/facts/orders';
import { type KeptInbox, keepInbox, keptInbox, type ParsedInbox, parseInbox } from './answer';
import { askAboutCompanies, billFacts, dataIn, inboxCompanies, readCompany, rulesOf } from './companies';
import { doneToday, withFiscalYear } from './local-lines';
import type { BillFacts, DoneItem, InboxCompany } from './records';
import { doneOf } from './served-lines';

/**
 * This text is also a signal: companyOf compares the error with it to learn whether the service
 * can be reached. Wording it differently in one place would break that check.
 */
const NO_CONNECTION = `No connection to ${SERVICE_NAME}`;

/** The service's answer, or why there is none. */
async function readInbox(uid: string): Promise<{ fresh: KeptInbox | null; error: string | null }> {
  // Taken before the first wait, so the answer is kept for the person who asked, even if somebody
  // else signs in meanwhile.
  const person = currentPersonUid();
  try {
    const answer = await readCompany(uid, 'approvals');
    if (answer.status === 0) return { fresh: null, error: NO_CONNECTION };
    if (answer.status !== 200) {
      return { fresh: null, error: answer.message || `${SERVICE_NAME} answered ${answer.status}` };
    }
    const inbox = parseInbox(dataIn(answer));
    // An answer that cannot be parsed gives neither a fresh inbox nor an error, and the caller
    // then falls back to the kept one.
    return { fresh: inbox && keepInbox(uid, inbox, person), error: null };
  } catch (error) {
    log.info(`[inbox] ${uid.slice(0, 8)}…: ${errorText(error, 100)}`);
    // Anything thrown except a missing sign-in counts as no connection, which also stops the
    // further calls for this company.
    return { fresh: null, error: error instanceof NeedsSignIn ? SIGN_IN_FIRST : NO_CONNECTION };
  }
}

async function factsOfBills(mcId: number, answer: ParsedInbox | undefined, isReachable: boolean) {
  const facts: Record<string, BillFacts> = {};
  // Items of another kind, or without a bill id in text form, give an empty list and so drop out.
  const bills = answer?.items.flatMap(({ kind, bill }) => (kind === 'bill' && typeof bill === 'string' ? bill : []));
  if (!bills?.length) return facts;
  // Loaded once for all the bills, and only when there is at least one.
  const orders = await orderBook(mcId);
  for (const bill of bills) {
    const read = await billFacts(mcId, bill, isReachable, orders);
    // A bill without facts gets no entry, so a lookup by its id can come back undefined.
    if (read) facts[bill] = read;
  }
  return facts;
}

/** An order's lines can change while its supplier and its sum stay. */
function withOrdersSeen(mcId: number, answer: ParsedInbox): ParsedInbox {
  const items = answer.items.map((item) => {
    // The fingerprint is made from the local copy. An order that is not stored here stays without
    // seen.
    const order = item.kind === 'order' ? orderOf(mcId, String(item.order)) : null;
    return order ? { ...item, seen: orderFingerprint(order.body) } : item;
  });
  return { ...answer, items };
}

/**
 * isReachable is for use inside this module, and inbox() takes it off before it returns the
 * companies.
 */
interface ReadCompany extends InboxCompany {
  answer: ParsedInbox | null;
  isReachable: boolean;
}

/**
 * Gives null for a company without a uid or without access. With isRead false it asks for no new
 * answer and shows the kept one.
 */
async function companyOf(mcId: number, { isRead }: { isRead: boolean }): Promise<ReadCompany | null> {
  const uid = companyUidOf(mcId);
  const access = accessOf(mcId);
  if (!uid || !access) return null;
  const { fresh, error } = isRead ? await readInbox(uid) : { fresh: null, error: null };
  const kept = fresh ?? keptInbox(uid);
  // Each further call would only wait in vain.
  const isReachable = isRead && error !== NO_CONNECTION;
  // The service tells the company's time zone with its budget.
  if (isReachable && !knownTimeZone(mcId)) await serverReport(mcId, currentYear()).catch(() => null);
  // ok means that there is an answer to show, not that this read worked: a kept answer after a
  // failed read gives ok together with an error. The time zone is read only now, after the report
  // that may have brought it.
  return {
    mcId,
    uid,
    name: access.companyName || `Company ${mcId}`,
    role: access.role,
    personName: loadSession()?.person.name ?? null,
    abilities: access.abilities,
    ...myDepartment(mcId, currentPersonUid()),
    tz: zoneOf(mcId),
    ok: kept !== null,
    error,
    answer: kept && withOrdersSeen(mcId, kept.answer),
    rules: await rulesOf(uid, isReachable),
    bills: await factsOfBills(mcId, kept?.answer, isReachable),
    readAt: kept?.at ?? null,
    isReachable,
  };
}

/** Says how a bill arrived, and when. */
async function withArrival(item: DoneItem, { tz, isReachable }: ReadCompany): Promise<DoneItem> {
  // Only a bill whose id is a UUID is looked up. Without a time of receipt the line stays as it
  // is.
  const facts = item.kind === 'bill' && isUuid(item.id) ? await billFacts(item.mcId, item.id, isReachable) : null;
  if (!facts?.received_at) return item;
  const arrived = `${arrivedBy(facts.channel)} ${dayLong(facts.received_at, tz)}`;
  return { ...item, sub: joinPresent([arrived, item.sub]) };
}

async function servedLines(company: ReadCompany): Promise<DoneItem[]> {
  const { mcId, tz, answer } = company;
  const done = (answer?.done ?? []).map((row) => doneOf(mcId, row, false, tz));
  const answered = (answer?.answered ?? []).map((row) => doneOf(mcId, row, true, tz));
  const lines: DoneItem[] = [];
  // One after the other, so the lines keep their order: those the person decided, then the answers
  // to what the person asked for.
  for (const line of [...done, ...answered]) lines.push(await withArrival(line, company));
  return lines;
}

/** `isForced` also asks while the computer reports no network. Each company says for itself why it could not be read. */
export async function inbox(isForced: boolean) {
  // Read once, so all companies are treated alike. A forced read can succeed and the result still
  // says offline, since that reports the network state.
  const online = isOnline();
  if (online) await askAboutCompanies();
  const companies: ReadCompany[] = [];
  for (const mcId of inboxCompanies()) {
    const company = await companyOf(mcId, { isRead: online || isForced });
    if (company) companies.push(company);
  }
  // An empty done list counts as served: the service keeps the lines and there are none. Only a
  // missing list, or no answer at all, sends the company to doneToday.
  const served = companies.filter(({ answer }) => answer?.done);
  const others = companies.filter(({ answer }) => !answer?.done).map(({ mcId }) => mcId);
  const done = await doneToday(others, currentPersonUid());
  for (const company of served) done.push(...(await servedLines(company)));
  // The lines of all companies are merged and sorted by time, earliest first, so it does not
  // matter which source was added first.
  return {
    companies: companies.map(({ isReachable: _isReachable, ...company }): InboxCompany => company),
    done: done.map(withFiscalYear).sort((one, other) => compareText(one.at, other.at)),
    at: nowIso(),
    offline: !online,
  };
}
