/** While a Banking screen is open, looks for asks from the person's iPhone, and answers them on the person's word. */
import { emit } from '#bridge/events';
import type { Sender } from '#bridge/operations';
import { background, backgroundAfter } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { type BankAccessGrant, bankWord, grantCodeWords, parseRequests } from '#core/identity/access-grants';
import { hasFeature } from '#core/identity/features';
import { sessionActive } from '#core/identity/session-store';
import { type Answer, personCall } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { companyNameOf } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { list } from '#core/store/managed-clients';
import { loadConnectorSecrets } from '#core/store/secret-files';
import { SERVICE_NAME } from '#shared/addresses';
import type { Cancel } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { SERVICE_UNREACHABLE } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';
import { peekConnectionUid } from '../ownership/standing';
import { relayOn } from '../relay';
import { buildGrant } from './grants';
import { sealTo } from './seal';
import { touchId } from './touch-id';

const POLL_MS = 10 * SECOND_MS;
const POLL_UNFOCUSED_MS = MINUTE_MS;
const POLL_MAX_MS = 10 * MINUTE_MS;

/**
 * sharingOff is handled like an empty listing. expired supplies the wording when an ask is no
 * longer in the list at the moment of sending.
 */
const CODES = { sharingOff: 2689, expired: 2692 } as const;

export interface BankAccessAsk {
  grantId: string;
  kind: BankAccessGrant['kind'];
  bank: string;
  company: string;
  /** The asking device's label. */
  device: string | null;
  expiresAt: string | null;
  canSend: boolean;
  /** Why it cannot be sent. */
  why: string | null;
}

/** `cancelled` when the person declined the confirmation. */
export type AskAnswer = { ok: true } | { ok: false; error: string; cancelled?: true };

/**
 * Everything the poll loop shares with the calls from windows. At most one of a waiting timer
 * (cancelPoll) and a running poll (busy) should exist, and watchBankAccess checks both before it
 * starts another. The asks are derived from latest, so setRequests replaces the two together.
 */
interface Watch {
  /** The windows that show a Banking screen. A page that reloads cannot say goodbye, so screens are not counted. */
  watchers: Set<Sender>;
  cancelPoll: Cancel | null;
  latest: BankAccessGrant[];
  asks: BankAccessAsk[];
  busy: boolean;
  /** Failed polls in a row. */
  failures: number;
  /** The service turned us away, and is not asked again until a screen opens. */
  refused: boolean;
}

const state = perRun<Watch>(() => ({
  watchers: new Set(),
  cancelPoll: null,
  latest: [],
  asks: [],
  busy: false,
  failures: 0,
  refused: false,
}));

/**
 * Company, kind and connection must all agree. Only this Mac's uid is lowercased here, so the
 * request's has to be lower-case already.
 */
function findConnection({ company_uid, connection_uid, kind }: BankAccessGrant): number | undefined {
  return list().find(
    (client) =>
      companyUidOf(client) === company_uid &&
      reportedKind(client) === kind &&
      peekConnectionUid(client.id)?.toLowerCase() === connection_uid,
  )?.id;
}

/**
 * Used both to list an ask and to send it, so the reason shown beforehand comes from the same
 * checks as the refusal on sending. Secrets are loaded again at each call, which picks up a bank
 * that was set up or changed in between.
 */
function prepare(request: BankAccessGrant): { company: string; grant: ReturnType<typeof buildGrant> } {
  const mcId = findConnection(request);
  if (mcId === undefined) {
    const why = `This Mac doesn’t hold that ${bankWord(request.kind)} connection.`;
    return { company: 'a company of yours', grant: { ok: false, why } };
  }
  return { company: companyNameOf(mcId), grant: buildGrant(request, loadConnectorSecrets(mcId), relayOn()) };
}

/**
 * Builds the whole grant just to learn whether it can be sent. Only the verdict and the reason are
 * copied out, so no secret reaches the windows.
 */
function askOf(request: BankAccessGrant): BankAccessAsk {
  const { company, grant } = prepare(request);
  return {
    grantId: request.grant_id,
    kind: request.kind,
    bank: bankWord(request.kind),
    company,
    device: request.to?.label ?? null,
    expiresAt: request.expires_at,
    canSend: grant.ok,
    why: grant.ok ? null : grant.why,
  };
}

/**
 * The comparison is on the finished asks, not the requests: the same request can become sendable
 * once its bank is set up here, and the windows must hear of that. An unchanged poll emits
 * nothing.
 */
function setRequests(requests: BankAccessGrant[]): void {
  const watch = state();
  const asks = requests.map(askOf);
  const hasChanged = JSON.stringify(asks) !== JSON.stringify(watch.asks);
  watch.latest = requests;
  watch.asks = asks;
  if (hasChanged) emit('bankAccessChanged', asks);
}

function forget(grantId: string): void {
  setRequests(state().latest.filter(({ grant_id }) => grant_id !== grantId));
}

/**
 * The sharingOff code is looked at before 401 and 403, so it clears the list whatever HTTP status
 * carries it. No answer, or any other status, keeps the asks on show and merely lengthens the
 * wait.
 */
function takeListing(answer: Answer | null): void {
  const watch = state();
  if (answer?.status === 200 || answer?.code === CODES.sharingOff) {
    watch.failures = 0;
    setRequests(answer.status === 200 ? parseRequests(answer.data) : []);
  } else if (answer?.status === 401 || answer?.status === 403) {
    watch.refused = true;
    log.info(
      `[bank-access] ${SERVICE_NAME} answered HTTP ${answer.status} — not asked again until Banking opens again`,
    );
  } else {
    watch.failures += 1;
  }
}

/**
 * Drops closed windows as it counts, because a window may go without reporting that its screen
 * closed. Deleting from a Set during for...of is allowed and skips nothing.
 */
function isWatched(): boolean {
  const { watchers } = state();
  for (const window of watchers) if (window.isClosed()) watchers.delete(window);
  return watchers.size > 0;
}

/**
 * With nobody watching, or after a refusal, the loop ends here, and watchBankAccess has to start
 * it again.
 */
function schedulePoll(): void {
  const watch = state();
  if (!isWatched() || watch.refused) return;
  const usual = host().windows.focused() ? POLL_MS : POLL_UNFOCUSED_MS;
  // The wait doubles with every failure in a row: focused, three failures give 80 seconds, and six
  // would give 640, cut to 600. Focus is read when the timer is set, so a later change of focus
  // counts from the next round.
  watch.cancelPoll = backgroundAfter(Math.min(usual * 2 ** watch.failures, POLL_MAX_MS), '[bank-access] poll', poll);
}

async function poll(): Promise<void> {
  const watch = state();
  watch.cancelPoll = null;
  watch.busy = true;
  try {
    // Without the feature or a session the list is emptied, but the finally block still schedules
    // the next round while a screen is open. A later sign-in is thus noticed without reopening it.
    if (!isWatched() || !hasFeature('bank_access_share') || !sessionActive()) return setRequests([]);
    const answer = await personCall('GET', personUrl('bank-access'), null).catch(() => null);
    // The last screen may have closed meanwhile.
    if (isWatched()) takeListing(answer);
  } finally {
    // busy must be cleared on every way out, or a reopened screen could not start the loop again.
    watch.busy = false;
    schedulePoll();
  }
}

/** Notes that a window's Banking screen opened or closed, and answers the asks known now. */
export function watchBankAccess(window: Sender, isOpening: boolean): BankAccessAsk[] {
  const watch = state();
  // Opening a screen is a fresh start: it lifts an earlier refusal and resets the wait to its
  // shortest.
  if (isOpening) {
    watch.watchers.add(window);
    watch.refused = false;
    watch.failures = 0;
  } else {
    watch.watchers.delete(window);
  }
  if (!isWatched()) {
    watch.cancelPoll?.();
    watch.cancelPoll = null;
    // A second window finds a timer or a running poll and starts none of its own, so there is one
    // loop for all windows.
    setRequests([]);
  } else if (!watch.cancelPoll && !watch.busy && !watch.refused) {
    background('[bank-access] poll', poll);
  }
  return watch.asks;
}

/**
 * sealTo throws on a malformed key. Null lets the caller answer with a sentence instead of a
 * rejected promise.
 */
function sealedFor({ seal_pubkey }: BankAccessGrant, payload: object): string | null {
  try {
    return sealTo(seal_pubkey, payload);
  } catch {
    return null;
  }
}

/**
 * The grant is prepared before the Touch ID prompt, so nobody is asked to confirm something that
 * cannot be sent. Sealing and the network call come after the person agrees.
 */
export async function sendBankAccess(grantId: string): Promise<AskAnswer> {
  const request = state().latest.find(({ grant_id }) => grant_id === grantId);
  if (!request) return { ok: false, error: grantCodeWords(CODES.expired) };
  const { kind, connection_uid } = request;
  const { company, grant } = prepare(request);
  if (!grant.ok) return { ok: false, error: grant.why };
  if (!(await touchId(`send ${bankWord(kind)} access for ${company} to your iPhone`))) {
    return { ok: false, cancelled: true, error: 'Not sent.' };
  }
  const sealed = sealedFor(request, grant.payload);
  if (!sealed) return { ok: false, error: 'The iPhone’s request key can’t be used — ask again on the iPhone.' };

  // The plain payload stays out of the request: only its sealed form joins the readable body.
  const body = { ...grant.body, sealed };
  const answer = await personCall('POST', personUrl('bank-access/grant'), null, body).catch(() => null);
  if (!answer) return { ok: false, error: SERVICE_UNREACHABLE };
  // Any answer, even a refusal, takes the ask off the list. Without an answer it stays, so the
  // person can try again.
  forget(grantId);
  if (answer.status !== 200) return { ok: false, error: grantCodeWords(answer.code, kind) };
  log.info(
    `[bank-access] ${kind} access for ${connection_uid} sent sealed to the person's iPhone (grant ${grantId.slice(0, 8)}…)`,
  );
  return { ok: true };
}

export async function declineBankAccess(grantId: string): Promise<AskAnswer> {
  // Nothing, or dots alone, would make the address that of another route.
  if (/^\.*$/.test(grantId)) return { ok: false, error: 'There is no such request.' };
  // The kind has to be read before forget removes the request, as it is needed to word a failure.
  const kind = state().latest.find(({ grant_id }) => grant_id === grantId)?.kind;
  forget(grantId);
  // Encoding keeps a slash in the id from adding a path segment. It leaves dots as they are, hence
  // the separate test above.
  const url = personUrl(`bank-access/${encodeURIComponent(grantId)}`);
  const answer = await personCall('DELETE', url, null).catch(() => null);
  if (!answer) return { ok: false, error: `${SERVICE_NAME} could not be reached.` };
  return answer.status === 200 ? { ok: true } : { ok: false, error: grantCodeWords(answer.code, kind) };
}
