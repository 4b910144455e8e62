/** The frame that payslips, payroll settlements and tax packs share. */
import type { StatementData, StatementMeta, VerifyLink } from '../records';
import { issuerName } from '../vocabulary';
import { renderClosingPage } from './closing-page';
import type { Content } from './html';
import { type CoverBand, footerTemplate, renderCover, renderMasthead, renderPage } from './page';

export interface OfficialDocSpec extends CoverBand {
  /** Stands above the document number. */
  eyebrow: string;
  /** The closing page's title. */
  title: string;
  htmlTitle: string;
  body: Content;
  verifyLead: string;
  verifyParas: readonly Content[];
  /** What the signature seals, as a list in words. */
  sealedWhat: string;
  fingerprintLabel: string;
  refLabel: string;
}

const FRAME_CSS = `
.hero { display: flex; justify-content: space-between; align-items: flex-end; gap: 24px; margin-top: 20px;
  padding: 14px 16px; background: var(--wash); border-radius: 8px; break-inside: avoid; }
td.mono, td .mono { min-width: 64px; overflow-wrap: anywhere; }
.hero-figure { font-size: 26px; font-weight: 600; line-height: 1.1; white-space: nowrap; }
.hero-cells { display: flex; gap: 24px; text-align: right; }
.hero-cells b { font-size: 13px; white-space: nowrap; }
h2 + .hero { margin-top: 8px; }
table.pay { margin-top: 10px; }
table.lines th.num { width: 96px; }
table.due td { border-bottom: 0; background: var(--wash); font-size: 11.5px; }
.chip { display: inline-block; margin: 1px 3px 1px 0; padding: 0 5px; border-radius: 3px; font-size: 7.5px;
  color: var(--warn); background: #fdf3dd; }
.chip.bad { color: var(--bad); background: #fbe7e5; }
.status { display: inline-block; padding: 1px 8px; border-radius: 9px; font-size: 8px; font-weight: 600; }
.status.ok { color: var(--good); background: #e3f4ea; }
.status.warn { color: var(--warn); background: #fdf3dd; }
.status.bad { color: var(--bad); background: #fbe7e5; }
`;

function signatureParagraph(issuer: string, { signed, keyId }: VerifyLink, sealedWhat: string): string {
  return signed
    ? `This document is digitally signed with ${issuer}’s Ed25519 key (id ${keyId}). Scanning the code verifies the signature against ${issuer}’s published public key and shows the sealed details — ${sealedWhat} — for you to confirm against this document. The fingerprint below is a digest of those attested details, which ${issuer} can confirm on request, quoting the reference.`
    : `A digital signature could not be generated for this document, so verification is limited to the fingerprint below — a digest of the attested details that ${issuer} can confirm on request, quoting the reference. This is not a cryptographic signature.`;
}

export async function renderOfficialDoc(
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
  spec: OfficialDocSpec,
): Promise<string> {
  const closingPage = await renderClosingPage(meta, data, verify, {
    title: spec.title,
    lead: spec.verifyLead,
    paragraphs: [...spec.verifyParas, signatureParagraph(issuerName(meta.issuer), verify, spec.sealedWhat)],
    fingerprintLabel: spec.fingerprintLabel,
    refLabel: spec.refLabel,
  });
  const masthead = renderMasthead(meta, data.logoB64, spec.eyebrow);
  return renderPage(spec.htmlTitle, FRAME_CSS, [masthead, renderCover(spec), spec.body, closingPage]);
}

export function officialFooterTemplate(meta: StatementMeta, kind: string): string {
  return footerTemplate(meta, `Official ${kind.toLowerCase()}`);
}
