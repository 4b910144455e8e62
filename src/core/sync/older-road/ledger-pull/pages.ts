/** Reads the service's copy of a company's ledger, page by page. */
import { type Answer, http, personCall, UPLOAD_TIMEOUT_MS } from '#core/network/client';
import { companyUrl, getToken } from '#core/network/endpoint';
import { deriveKey, deriveSigningKeyFromKey, type SigningKey } from '#core/network/keys';
import { LABELS } from '#shared/labels';
import { isRecord, type JsonRecord, numberOr, record, records, text } from '#shared/values';

const PULL_PER_PAGE = 1000;
/**
 * The bound ends a read whose service keeps saying has_more. At 1000 rows asked per page, that is
 * 201,000 rows at most, and a ledger still unfinished then is an error, not a shortened result.
 */
const MAX_PAGES = 201;
const NO_DIRECTORY_ENTRY =
  'The network has no directory entry claimed by this passphrase. Publish the pay-by-UID directory from the source device (Share UID → Publish), and check the passphrase matches.';

/** The service answered, but not with the ledger. */
export class PullRefused extends Error {
  override readonly name = 'PullRefused';
}

export interface PulledLedger {
  /** Only the first page says what there is besides transactions. */
  first: JsonRecord;
  transactions: JsonRecord[];
  /**
   * The sum of the counts that each page's meta reports; the rows themselves are not inspected for
   * it.
   */
  withPayload: number;
  pages: number;
}

/** Answers a page's `data`. */
export type PageReader = (query: string) => Promise<unknown>;

function dataOf(what: string, { status, message, data }: Answer): unknown {
  // Only 200 passes, so another success status is refused as well. The trim removes the space left
  // by an empty message.
  if (status !== 200) throw new PullRefused(`${what} failed: HTTP ${status} ${message}`.trim());
  return data;
}

export function personReader(uid: string): PageReader {
  return async (query) => {
    const url = companyUrl(uid, `ledger?${query}`);
    return dataOf('Ledger read', await personCall('GET', url, uid, undefined, { timeoutMs: UPLOAD_TIMEOUT_MS }));
  };
}

function pullMessage(uid: string, nonce: string): string {
  // The signature covers exactly this text, so its order, separator and lower-cased uid must stay
  // as the verifying side builds them.
  return [LABELS.reconcilePull, 'v1', uid.toLowerCase(), nonce].join('|');
}

function keyHeaders(signer: SigningKey): Record<string, string> {
  return { authorization: `Bearer ${getToken()}`, 'X-Tolvik-Pubkey': signer.pubKeyB64url };
}

async function askChallenge(uid: string, signer: SigningKey): Promise<string> {
  const request = { method: 'POST', headers: keyHeaders(signer) };
  const answer = await http(companyUrl(uid, 'pull/challenge'), request, UPLOAD_TIMEOUT_MS);
  // This has to come before dataOf, which would turn the 404 into a general failure and lose the
  // advice about the directory.
  if (answer.status === 404) throw new PullRefused(NO_DIRECTORY_ENTRY);
  const nonce = text(record(dataOf('Challenge', answer)).nonce);
  // Exactly 64 lower-case hex digits are accepted, checked before the nonce is signed or put in a
  // header.
  if (!/^[0-9a-f]{64}$/.test(nonce)) throw new PullRefused('Challenge failed: malformed nonce');
  return nonce;
}

/** Proves for each page that the passphrase holds the company's entry in the pay directory. */
export function passphraseReader(uid: string, passphrase: string): PageReader {
  // Derived once for the reader and reused for every page; only the challenge is new each time,
  // which makes two requests per page.
  const signer = deriveSigningKeyFromKey(deriveKey(uid, passphrase));
  return async (query) => {
    const nonce = await askChallenge(uid, signer);
    const proof = { 'X-Tolvik-Nonce': nonce, 'X-Tolvik-Sig': signer.sign(pullMessage(uid, nonce)) };
    const request = { headers: { ...keyHeaders(signer), ...proof } };
    return dataOf('Pull', await http(companyUrl(uid, `pull?${query}`), request, UPLOAD_TIMEOUT_MS));
  };
}

/**
 * Pages are read one after another and returned only when complete: a throw on page 2 discards
 * page 1 too, so a caller never gets part of a ledger. An empty `since` reads everything.
 */
export async function readLedger(readPage: PageReader, since?: string): Promise<PulledLedger> {
  const ledger: PulledLedger = { first: {}, transactions: [], withPayload: 0, pages: 0 };
  const sinceQuery = since ? `&since=${encodeURIComponent(since)}` : '';
  while (ledger.pages < MAX_PAGES) {
    ledger.pages++;
    const page = await readPage(`page=${ledger.pages}&per_page=${PULL_PER_PAGE}&connections=1${sinceQuery}`);
    if (!isRecord(page)) throw new PullRefused('Pull failed: empty response');
    const meta = record(page.meta);
    if (ledger.pages === 1) ledger.first = page;
    ledger.transactions.push(...records(page.transactions));
    ledger.withPayload += numberOr(meta.with_payload, 0);
    // A page without has_more ends the reading, even if it is full.
    if (!meta.has_more) return ledger;
  }
  throw new PullRefused('Pull aborted: too many pages');
}
