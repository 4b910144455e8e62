/** The certificate that a holder holds some accounts. It attests their identity and routing, never a balance. */
import { unique } from '#shared/collections';
import { plural } from '#shared/text';
import { issueDate } from '../fingerprint';
import type { StatementData, StatementMeta, StatementRequest, VerifyLink } from '../records';
import { issuerName } from '../vocabulary';
import { renderClosingPage } from './closing-page';
import type { Html } from './html';
import { footerTemplate, renderCover, renderHolder, renderMasthead, renderPage } from './page';
import { renderAccountsHeld } from './sections/accounts';
import { A4_CSS } from './styles';
import { section } from './vocabulary';

function renderCertCoverBand(request: StatementRequest, meta: StatementMeta): Html {
  const holder = request.accountHolder ?? { name: request.clientLabel || 'Tolvik' };
  const accounts = request.accounts ?? [];
  return renderCover({
    holderLabel: 'Account holder',
    holderHtml: renderHolder(holder, ['registrationNumber', 'vatNumber', 'customerId', 'tolvikUid']),
    detailsLabel: 'Certificate details',
    coverRows: [
      ['Issued', issueDate(meta.issuedAt)],
      ['Accounts', accounts.length],
      ['Currencies', unique(accounts.map((account) => account.currency)).filter(Boolean).length],
    ],
  });
}

function renderCertVerificationPage(
  meta: StatementMeta,
  request: StatementRequest,
  data: StatementData,
  verify: VerifyLink,
): Promise<Html> {
  const issuer = issuerName(meta.issuer);
  const holder = request.accountHolder?.name || 'the account holder';
  const accounts = plural(request.accounts?.length ?? 0, 'account');
  const hasIbans = request.accounts?.some(({ iban }) => iban);
  return renderClosingPage(meta, data, verify, {
    title: 'Account certification',
    lead: `Official account certificate issued by ${issuer}`,
    paragraphs: [
      `This certificate was issued on ${meta.issuedAt} from ${issuer}’s system of record. ${issuer} confirms that ${holder} holds the ${accounts} listed above, and that the internal numbers${hasIbans ? ', IBANs and BICs' : ''} shown are the correct details for those accounts as at the issue date.`,
      verify.signed
        ? `This certificate is digitally signed with ${issuer}’s Ed25519 key (id ${verify.keyId}). Scanning the code verifies the signature against ${issuer}’s published public key and shows the sealed details — issuer, account holder, address and registered identifiers, and each account’s internal number${hasIbans ? ', IBAN and BIC' : ''} — for you to confirm against this certificate. The fingerprint below is a digest of those attested details that ${issuer} can confirm on request, quoting the reference.`
        : `A digital signature could not be generated for this certificate, so verification is limited to the fingerprint below — a digest of the attested account details that ${issuer} can confirm on request, quoting the reference. This is not a cryptographic signature.`,
    ],
    refLabel: 'Certificate no.',
  });
}

export async function buildCertificatePdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  return renderPage('Tolvik account certificate', A4_CSS, [
    renderMasthead(meta, data.logoB64, 'Account certificate'),
    renderCertCoverBand(request, meta),
    renderAccountsHeld(request) ?? section('Accounts', 'No accounts available for this certificate.'),
    await renderCertVerificationPage(meta, request, data, verify),
  ]);
}

/** Also the footer of the account card. */
export function certFooterTemplate(meta: StatementMeta): string {
  return footerTemplate(meta, 'Official account certificate');
}
