/** The service's provisioning routes, and what is taken from each answer. */
import { keptKey } from '#core/budget/network/kept-answers';
import { budgetParts } from '#core/identity/features';
import { bestEffort, textSetting } from '#core/store/settings';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { docQzid } from '#shared/doc-qzid';
import { HOLDBACK_FOR_TOO_LONG } from '#shared/provisioning/close-out';
import { isRecord, type JsonRecord, list, record, recordOrNull, textOrNull } from '#shared/values';
import { askingProvPilot, provPilot, rememberProvPilot } from './pilot';
import { PROVISIONING_OFF } from './refusals';
import { send } from './transport';

export const PHOTO_TYPES = ['image/jpeg', 'image/png', 'image/heic', 'image/heif', 'application/pdf'] as const;
export const PHOTO_MAX_BYTES = 25 * 1024 * 1024;

const HOME_PATH = 'prov/home';
export const OWNER_FILE_PATH = 'prov/prefs?period=owner';
export const SUPPLIERS_PATH = 'prov/suppliers';

const BUDGET_ONLY = { budgetOnly: true };
const SHARE_TYPES = { pdf: 'application/pdf', eml: 'message/rfc822', text: 'text/plain' };

const encode = encodeURIComponent;

export function homePath(dept?: string | null): string {
  return dept ? `${HOME_PATH}?dept=${encode(dept)}` : HOME_PATH;
}

export function orderPath(order: string): string {
  return `prov/orders/${encode(order)}`;
}

export function allergensPath(period: string): string {
  return `prov/allergens?period=${encode(period)}`;
}

function charterPath(period: string): string {
  return `charters/${encode(period)}`;
}

function whole(data: JsonRecord) {
  return { data };
}

function orderIn(data: JsonRecord) {
  return { order: isRecord(data.order) ? data.order : data };
}

/** Remembering is a write, after which the year's report is built anew. That is not worth it at every look. */
function wasJustOn(mcId: number): boolean {
  const pilot = provPilot(mcId);
  return pilot?.on === true && now() - pilot.at < 10 * MINUTE_MS;
}

/** As its home last told it. Unlike the answers, which hold the guests' allergies, it outlasts a restart at sea. */
export function homeTimeZone(mcId: number) {
  return bestEffort(textSetting(keptKey(mcId, 'home_time_zone')));
}

/** Only a company on the pilot list has a home. An answer from memory says nothing new of that. */
export async function serverHome(mcId: number, dept?: string | null) {
  const answer = await send(mcId, 'GET', homePath(dept), null, (home) => ({ home }));
  if (answer.ok && !answer.stale_at && !wasJustOn(mcId)) rememberProvPilot(mcId, true);
  const zone = answer.ok && textOrNull(answer.home.time_zone);
  if (zone && zone !== homeTimeZone(mcId).get()) homeTimeZone(mcId).set(zone);
  return answer;
}

/** Null when the service gave no answer to the question; the old answer then stays. */
export async function askProvPilot(mcId: number): Promise<boolean | null> {
  if (!budgetParts().provisioning) return null;
  return askingProvPilot(mcId, async () => {
    const answer = await serverHome(mcId);
    if (answer.ok) return answer.stale_at ? null : true;
    return answer.code === PROVISIONING_OFF ? false : null;
  });
}

export function serverOrder(mcId: number, order: string) {
  return send(mcId, 'GET', orderPath(order), null, orderIn);
}

export function serverAllergens(mcId: number, period: string) {
  return send(mcId, 'GET', allergensPath(period), null, whole);
}

export function serverOwnerFile(mcId: number) {
  return send(mcId, 'GET', OWNER_FILE_PATH, null, whole);
}

export function serverSuppliers(mcId: number) {
  return send(mcId, 'GET', SUPPLIERS_PATH, null, whole);
}

export function orderStep(mcId: number, order: string, step: string, body: object) {
  return send(mcId, 'POST', `${orderPath(order)}/${encode(step)}`, body, (page) => ({ ...orderIn(page), page }));
}

export function receive(mcId: number, order: string, receipt: object) {
  return send(mcId, 'POST', `${orderPath(order)}/receive`, receipt, (data) => ({
    receipt: record(data.receipt),
    order: record(data.order),
  }));
}

export function share(mcId: number, order: string, format: keyof typeof SHARE_TYPES, language: string) {
  return send(mcId, 'GET', `${orderPath(order)}/share?format=${format}&lang=${encode(language)}`, null, (data) => {
    const mail = typeof data.eml === 'string' ? Buffer.from(data.eml).toString('base64') : null;
    return {
      text: textOrNull(data.text),
      content_b64: textOrNull(data.content_b64) ?? textOrNull(data.pdf) ?? mail,
      filename: textOrNull(data.filename),
      content_type: textOrNull(data.content_type) ?? SHARE_TYPES[format],
      sent: data.sent === true,
    };
  });
}

function movesMade({ move_count, moves }: JsonRecord): number {
  if (typeof move_count === 'number') return move_count;
  return typeof moves === 'number' ? moves : list(moves).length;
}

export function countApprove(mcId: number, count: string) {
  return send(mcId, 'POST', `prov/counts/${encode(count)}/approve`, {}, (data) => ({
    count: textOrNull(data.count) ?? count,
    approved_by: textOrNull(data.approved_by),
    approved_at: textOrNull(data.approved_at),
    moves: movesMade(data),
  }));
}

export function askQuotes(mcId: number, order: string, ask: { suppliers: string[]; notify?: boolean; by?: string }) {
  return send(mcId, 'POST', `${orderPath(order)}/quotes`, ask, (data) => ({
    quotes: list(data.quotes),
    emailed: data.emailed,
    order: recordOrNull(data.order),
  }));
}

export function chooseQuote(mcId: number, quote: string, why: { reason?: string } = {}) {
  return send(mcId, 'POST', `prov/quotes/${encode(quote)}/choose`, why, orderIn);
}

export function charter(mcId: number, period: string) {
  return send(mcId, 'GET', charterPath(period), null, whole, BUDGET_ONLY);
}

export async function apaStep(mcId: number, period: string, step: string, body: object) {
  const answer = await send(mcId, 'POST', `${charterPath(period)}/apa/${encode(step)}`, body, whole, BUDGET_ONLY);
  return !answer.ok && step === 'send' && answer.code === 2889 ? { ...answer, error: HOLDBACK_FOR_TOO_LONG } : answer;
}

export function putPhoto(
  mcId: number,
  sha: string,
  bytes: Uint8Array,
  mime: string,
  kind: string,
  order?: string | null,
) {
  const path = `prov/photos/${encode(sha)}?kind=${encode(kind)}${order ? `&order=${encode(order)}` : ''}`;
  const read = (data: JsonRecord) => ({ doc: textOrNull(data.doc) ?? docQzid(sha), new: data.new === true });
  return send(mcId, 'PUT', path, bytes, read, { contentType: mime });
}
