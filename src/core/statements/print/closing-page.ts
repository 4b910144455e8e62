/** The last page of a document, which says who vouches for it and how to check that. */
import type { IssuerDetails } from '#core/identity/statement-keys/issuer';
import { STATEMENT_VERIFY_URL } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import type { StatementData, StatementMeta, VerifyLink } from '../records';
import { issuerName } from '../vocabulary';
import { block, type Content, type Html, html } from './html';
import { makeVerifyQrSvg, verifyQrSize } from './qr';
import { SEAL_SVG } from './vocabulary';

export interface ClosingWords {
  title: string;
  lead: string;
  /** The last of them speaks of the signature, or of its absence. */
  paragraphs: readonly Content[];
  fingerprintLabel?: string;
  refLabel?: string;
}

export function issuerLine(issuer: IssuerDetails): string {
  const segments = [
    issuerName(issuer),
    issuer.address.replace(/\r?\n/g, ' · '),
    issuer.registrationNumber && `Company no. ${issuer.registrationNumber}`,
    issuer.vatNumber && `VAT/EORI ${issuer.vatNumber}`,
    issuer.regulator,
    issuer.website,
    joinPresent([issuer.supportEmail, issuer.supportPhone]),
  ];
  return segments.filter((segment) => segment.trim()).join('  ·  ');
}

async function codeBlock(data: StatementData, verify: VerifyLink): Promise<Html | null> {
  const code = await makeVerifyQrSvg(verify.url);
  if (!code) return null;
  return html`<div class="vp-code">
    <div style="width: ${verifyQrSize(code, data)}px">${code}</div>
    <b>${verify.signed ? 'Scan to verify · Ed25519 signed' : 'Scan to verify'}</b>
    <span class="dim">${STATEMENT_VERIFY_URL.replace(/^https?:\/\//, '')}</span>
  </div>`;
}

function fact(label: string, value: string): Html {
  return html`<div>${block('label', label)}<b>${value}</b></div>`;
}

export async function renderClosingPage(
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
  { title, lead, paragraphs, fingerprintLabel = 'Certification fingerprint', refLabel = 'Statement no.' }: ClosingWords,
): Promise<Html> {
  const facts = [
    fact(refLabel, meta.ref),
    verify.signed && fact('Signing key', verify.keyId),
    fact('Issued', meta.issuedAt),
  ];
  return html`<div class="vp">
    ${SEAL_SVG}
    ${block('vp-title', title)}
    ${block('vp-lead', lead)}
    ${paragraphs.map((paragraph) => block('vp-text', paragraph))}
    ${await codeBlock(data, verify)}
    <div class="vp-fingerprint">${block('label', `${fingerprintLabel} · SHA-256`)}${block('mono', meta.hash)}</div>
    ${block('vp-facts', facts)}
    <div class="vp-sign-off">
      <b>For and on behalf of ${issuerName(meta.issuer)}</b>
      <div class="dim">Automated Statements Service · system-generated</div>
    </div>
    ${block('vp-issuer', issuerLine(meta.issuer))}
  </div>`;
}
