/** What a person can do with a personal account. It lives on the network service, so nothing here enters the log. */
import { background } from '#core/base/background';
import { safeFileName, saveChosenFile } from '#core/base/files';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { refreshCompanies } from '#core/company/roster';
import { type FullAnswer, type HttpMethod, personDownload, personRequest } from '#core/network/client';
import { companyUrl, personUrl } from '#core/network/endpoint';
import { primaryIdForUid } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { utcDay } from '#shared/days';
import { errorText } from '#shared/errors';
import {
  type PersonalAccessRow,
  type PersonalFailure,
  type PersonalResult,
  type PersonalSummary,
  personalWords,
} from '#shared/personal-account';
import { isPresent, type JsonRecord, list, record, records, text, textOrNull, texts } from '#shared/values';
import { accessOfMembers, parseSummary } from './parse';
import { isKnownAccount, putSummary } from './state';

/**
 * Goes out with status 404 when `summary` gets a successful answer that carries no personal
 * account.
 */
const NOT_PERSONAL = 2847;

type Answered<Data> = Promise<PersonalResult<Data>>;

/**
 * Status 0 marks a refusal made on this Mac without an HTTP answer, such as an unknown operation
 * or an account with no UID.
 */
export function failure(error: string, status = 0, code: number | null = null): PersonalFailure {
  return { ok: false, error, code, status };
}

/**
 * Turns an unsuccessful answer into the sentence that `personalWords` has for its status and code,
 * and keeps both numbers so that a page can tell refusals apart.
 */
function refusalOf({ status, code, body }: Pick<FullAnswer, 'status' | 'code' | 'body'>): PersonalFailure {
  // The methods may stand at the top of the body or under its `error`. The top is looked at first,
  // and a value that is no array is passed over.
  const methods = [record(body), record(record(body).error)].map((each) => each.step_up_methods).find(Array.isArray);
  // The key is left out altogether when no list was found, so its presence tells a page that the
  // person can confirm and go on.
  return { ...failure(personalWords(status, code), status, code), ...(methods && { stepUpMethods: texts(methods) }) };
}

/** `uid` is the account's, or null for one of the person's own routes. */
async function call(method: HttpMethod, uid: string | null, path: string, payload?: unknown): Answered<JsonRecord> {
  const url = uid === null ? personUrl(path) : companyUrl(uid, path);
  // It throws only when the request cannot be signed.
  const answer = await personRequest(method, url, uid, payload).catch(() => null);
  // An unsigned request becomes an ordinary 401 refusal, so callers handle one kind of result and
  // need no catch of their own.
  if (!answer) return refusalOf({ status: 401, code: null, body: null });
  const { status, data } = answer;
  // Any 2xx counts as success, so 204 passes and 304 is refused. `record` lets the readers take
  // fields from the data without first checking its shape.
  return status >= 200 && status < 300 ? { ok: true, status, data: record(data) } : refusalOf(answer);
}

/**
 * Runs `read` on a successful answer only. A refusal passes through unchanged, with its status,
 * code and step-up methods.
 */
function mapData<Data>(answer: PersonalResult<JsonRecord>, read: (data: JsonRecord) => Data): PersonalResult<Data> {
  return answer.ok ? { ...answer, data: read(answer.data) } : answer;
}

/** Stores and answers the summary that a successful answer carries. */
function keepSummary(
  answer: PersonalResult<JsonRecord>,
  whenMissing = failure(`${SERVICE_NAME} did not answer with the account.`, answer.status),
): PersonalResult<PersonalSummary> {
  if (!answer.ok) return answer;
  const personal = parseSummary(answer.data.personal);
  // A successful status is not enough. Without a readable account the caller gets a failure, and
  // what was stored before stays as it was.
  if (!personal) return whenMissing;
  // Stored before the answer is returned, so `personalState` already agrees with it when the
  // caller goes on.
  putSummary(personal);
  return { ...answer, data: personal };
}

export async function home() {
  return mapData(await call('GET', null, 'personal'), (data) => {
    const accounts = list(data.personal_accounts).map(parseSummary).filter(isPresent);
    // Without a readable `personal`, the first listed account stands in. It is null only when the
    // list has none either.
    const personal = parseSummary(data.personal) ?? accounts[0] ?? null;
    // Each call saves the state and emits `personalChanged`, so three accounts mean three events.
    for (const account of accounts) putSummary(account);
    // Stored separately only when the list lacks it. With `personal` A and a list of B, both are
    // stored; with A in the list, the listed A is the one that stays.
    if (personal && !accounts.some(({ uid }) => uid === personal.uid)) putSummary(personal);
    return {
      on: data.on === true,
      personal,
      accounts,
      mayOpen: data.may_open === true,
      whyNot: textOrNull(data.why_not),
    };
  });
}

/**
 * A failed refresh is only logged. The account is open at the service by then, so `open` must
 * still answer with it.
 */
async function bringIntoRoster(): Promise<void> {
  const refreshed = await refreshCompanies().catch((error) => ({ ok: false as const, error }));
  if (!refreshed.ok) log.warn(`[personal] companies not refreshed after opening: ${errorText(refreshed.error, 120)}`);
}

/**
 * Three steps in a fixed order: store the summary, refresh the companies, then look up the
 * account's local id.
 */
export async function open(currency: string | null) {
  const answer = await call('POST', null, 'personal', currency ? { currency } : {});
  const unnamed = `${SERVICE_NAME} did not say which account it opened — refresh your companies.`;
  // An answer without an account gets its own sentence, because the opening may have succeeded and
  // refreshing the companies can bring the account to light.
  const opened = keepSummary(answer, failure(unnamed, answer.status));
  if (!opened.ok) return opened;
  // Must finish before `primaryIdForUid` is asked below, since a newly opened account gets its
  // local id from the refreshed companies. If the refresh failed, `managedClientId` can be null.
  await bringIntoRoster();
  // Reads the first answer again, because `created` and `membership_uid` stand beside the summary
  // and `opened` no longer has them.
  return mapData(answer, (data) => {
    const personal = opened.data;
    const created = data.created === true;
    log.info(`[personal] ${created ? 'opened' : 'answered the existing'} personal account ${personal.uid.slice(0, 8)}`);
    const membershipUid = textOrNull(data.membership_uid);
    return { personal, created, membershipUid, managedClientId: primaryIdForUid(personal.uid) };
  });
}

export async function summary(uid: string): Answered<PersonalSummary> {
  return keepSummary(await call('GET', uid, 'personal'), failure(personalWords(404, NOT_PERSONAL), 404, NOT_PERSONAL));
}

export async function access(uid: string): Answered<PersonalAccessRow[]> {
  // Only an account that the state already lists is asked for its summary. Anything else goes
  // straight to the list of people.
  const account = isKnownAccount(uid) ? await summary(uid) : null;
  if (account?.ok) return { ...account, data: account.data.access };
  // Also the fallback when the summary was refused, so a known account can cost two requests.
  return mapData(await call('GET', uid, 'people'), ({ members }) => accessOfMembers(members));
}

/**
 * The answer carries the whole account again, and storing it is what makes the new tabs count on
 * this Mac.
 */
export async function setTabs(uid: string, on: string[], off: string[]): Answered<PersonalSummary> {
  return keepSummary(await call('POST', uid, 'personal/tabs', { on, off }));
}

export async function remove(uid: string): Answered<PersonalSummary> {
  const answer = await call('DELETE', uid, 'personal', { confirm: true });
  const removed = keepSummary(answer);
  // The date comes from the stored summary. The general words fill in when the answer had no
  // readable account or no date.
  const until = (removed.ok && removed.data.deleteAfter) || 'the 30 days end';
  // Tests `answer` and not `removed`: the service accepted the deletion even if its answer carried
  // no account, and the log should say so.
  if (answer.ok) log.info(`[personal] ${uid.slice(0, 8)}: deletion requested — restorable until ${until}`);
  return removed;
}

export async function restore(uid: string): Answered<PersonalSummary> {
  return keepSummary(await call('POST', uid, 'personal/restore', {}));
}

export async function exportNow(uid: string) {
  const answer = await call('POST', uid, 'personal/export', {});
  // Stores the account as it stands after the export. It is not awaited, so the page has its
  // answer without waiting for a second request, and a failure there does not spoil the export.
  if (answer.ok) background('[personal] reading the account after its export', () => summary(uid));
  return mapData(answer, (data) => {
    const { id, created_at, bytes } = record(data.export);
    return { id: text(id), createdAt: textOrNull(created_at), bytes: typeof bytes === 'number' ? bytes : null };
  });
}

/** The path is null when the person cancels. */
export async function exportSave(uid: string): Answered<{ path: string | null }> {
  const download = await personDownload(companyUrl(uid, 'personal/export'), uid);
  // Checked before the dialog opens, so nobody is asked where to save a file that did not come.
  if (!download.bytes) return refusalOf(download);
  const path = await host().dialogs.saveFile({
    title: 'Save the export',
    defaultPath: safeFileName(download.name ?? '', `tolvik-personal-export-${utcDay()}.json`),
    filters: [{ name: 'JSON', extensions: ['json'] }],
  });
  // Cancelling writes nothing and is still a success, with a null path.
  if (path) await saveChosenFile(path, download.bytes);
  return { ok: true, status: download.status, data: { path: path || null } };
}

export function owedToMe(): Answered<JsonRecord> {
  return call('GET', null, 'personal/owed-to-me');
}

/**
 * Adds to each company the id under which this Mac holds it, found by its UID. The other fields
 * pass through as the service sent them.
 */
export async function myCompanies(): Answered<JsonRecord & { companies: JsonRecord[] }> {
  return mapData(await call('GET', null, 'personal/my-companies'), (data) => ({
    ...data,
    companies: records(data.companies).map((company) => ({
      ...company,
      managed_client_id: primaryIdForUid(textOrNull(company.uid)),
    })),
  }));
}
