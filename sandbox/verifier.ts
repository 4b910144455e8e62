/** The maker's public page on which anyone checks a statement from its QR code. */
import { Hono } from 'hono';
import { html } from 'hono/html';
import { STATEMENT_VERIFY_URL } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { collapseSpaces } from '#shared/text';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import type { StandIn, StandInContext } from './frame/stand-in';
import { isSignedBy } from './network/crypto';

/**
 * A failed check carries a reason and no summary, so callers must look at the verdict before they
 * read either.
 */
export type Check = { verdict: 'verified' | 'unsigned'; summary: JsonRecord } | { verdict: 'failed'; reason: string };

export interface Verifier {
  /** The installation keys that the maker has published. A certified key needs no entry. */
  publishedKeys: Set<string>;
  check(link: string): Check;
}

const HEADINGS = { verified: 'Signature verified', unsigned: 'Not signed', failed: 'Verification failed' };

/** Empty unless the text is the one base64url form of its bytes, so that no changed character passes unseen. */
function strictly(encoded: string | null): string {
  const given = encoded ?? '';
  // Node's decoder tolerates stray characters and unused trailing bits, so different texts can
  // give the same bytes. Both QQ and QR decode to the letter A, but A encodes back to QQ, so QR
  // yields the empty string here.
  return Buffer.from(given, 'base64url').toString('base64url') === given ? given : '';
}

function decoded(encoded: string | null): string {
  return Buffer.from(strictly(encoded), 'base64url').toString();
}

function sameHolder(left: unknown, right: unknown): boolean {
  // NFKC folds variants such as full-width letters into the plain ones, so names that differ in
  // such forms, in case or in spacing count as the same holder.
  const plain = (name: unknown) => collapseSpaces(text(name).normalize('NFKC')).toLowerCase();
  return plain(left) === plain(right);
}

function certificateProblem(certificate: JsonRecord, summary: JsonRecord): string | null {
  // A certificate issued at 10:00:00.600 may sign at 10:00:00.800, which the summary gives as
  // 10:00:00. Adding a second puts it after the issue again. A date that cannot be parsed becomes
  // NaN, which fails both comparisons and so counts as out of time.
  const signedAt = Date.parse(text(summary.at));
  // The signing time is cut to the second.
  const inTime =
    signedAt + SECOND_MS > Date.parse(text(certificate.iat)) && signedAt <= Date.parse(text(certificate.exp));
  if (!inTime) return 'The certificate was not valid when the document was signed.';
  return sameHolder(certificate.holder, summary.holder) ? null : 'The certificate is for another holder.';
}

/**
 * The `html` tag escapes the values put into it, so text taken from the link is shown and not run
 * as markup.
 */
function pageOf(check: Check) {
  const details =
    check.verdict === 'failed'
      ? html`<p>${check.reason}</p>`
      : html`<pre>${JSON.stringify(check.summary, null, 2)}</pre>`;
  return html`<!doctype html><title>Verify a statement</title><h1>${HEADINGS[check.verdict]}</h1>${details}`;
}

/** `certifyingKey` answers the key with which the network service signs certificates. */
export function verifierStandIn(context: StandInContext, certifyingKey: () => string): StandIn<Verifier> {
  const { publishedKeys } = context.keep('verifier', () => ({ publishedKeys: new Set<string>() }));

  function problemOf(query: URLSearchParams, message: string, summary: JsonRecord): string | null {
    // Without a certificate in the link, the signing key must be among the published ones.
    let keys = [...publishedKeys];
    if (query.has('k')) {
      const certificateText = decoded(query.get('k'));
      // The issuer's signature is checked on the decoded text before any field of the certificate
      // is used.
      const isOurs = isSignedBy(certifyingKey(), certificateText, strictly(query.get('ks')));
      if (!isOurs) return 'The certificate was not issued by the service.';
      const certificate = record(parseJson(certificateText));
      const problem = certificateProblem(certificate, summary);
      if (problem) return problem;
      // The certified key replaces the published keys, so a link with a certificate can be signed
      // by that key alone.
      keys = [text(certificate.pub)];
    }
    // `kid` is the first eight characters of the signing key. It only selects the key; the
    // signature check below decides.
    const key = keys.find((candidate) => candidate.slice(0, 8) === summary.kid);
    if (summary.v !== 2 || !key) return 'The signing key is not known.';
    return isSignedBy(key, message, strictly(query.get('s'))) ? null : 'The signature does not match.';
  }

  function check(link: string): Check {
    const query = new URL(link).searchParams;
    // A link with `ref` has no signature to check, so its values are returned as they stand in the
    // link, under a verdict of their own.
    if (query.has('ref')) return { verdict: 'unsigned', summary: { ref: query.get('ref'), h: query.get('h') } };
    // The signature covers this decoded text, so it is kept beside the parsed summary and never
    // rebuilt from it.
    const message = decoded(query.get('d'));
    const summary = record(parseJson(message));
    const reason = problemOf(query, message, summary);
    return reason ? { verdict: 'failed', reason } : { verdict: 'verified', summary };
  }

  const { host, pathname } = new URL(STATEMENT_VERIFY_URL);
  // The page and the handle's `check` share one function, so a test and a visitor get the same
  // verdict for a link.
  const routes = new Hono().get(`${pathname}/`, (c) => c.html(pageOf(check(c.req.url))));
  return { hosts: [host], routes, handle: { publishedKeys, check } };
}
