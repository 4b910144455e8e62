/** The single page that a holder hands to others so that they can pay. */
import { renderQrSvg } from '#core/base/qr';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';
import type { StatementAccount, StatementData, StatementMeta, StatementRequest, VerifyLink } from '../records';
import { issuerName } from '../vocabulary';
import { block, Html, html } from './html';
import { renderMasthead, renderPage } from './page';
import { makeVerifyQrSvg, verifyQrSize } from './qr';
import { groupDigits } from './vocabulary';

/**
 * Custom properties such as --rule are used but not set here, so the page around these rules has
 * to supply them.
 */
const CARD_CSS = `
body { font-size: 11px; }
.card-holder { margin: 40px 0 32px; }
.card-holder h2 { margin-bottom: 8px; color: var(--ink); font-size: 30px; line-height: 1.15; }
.card-main { display: flex; gap: 44px; }
.card-details { flex: 1; min-width: 0; }
.card-details .label { margin-bottom: 6px; }
.card-uid { margin-bottom: 26px; color: var(--accent); font-size: 14px; }
.card-account { padding: 9px 0; border-top: 0.5px solid var(--rule); break-inside: avoid; }
.card-account .mono { font-size: 14px; }
.card-code { display: grid; flex: none; gap: 10px; align-content: start; justify-items: center; color: var(--dim);
  font-size: 9px; }
.card-foot { display: flex; justify-content: space-between; gap: 44px; margin-top: 40px; padding-top: 18px;
  border-top: 0.5px solid var(--rule); font-size: 9.5px; break-inside: avoid; }
.card-foot .mono { margin-top: 6px; overflow-wrap: anywhere; }
`;

/**
 * Widths in CSS pixels, 96 to the inch: 168 comes to 1.75 inches and 62 to about 0.65.
 */
const UID_CODE_SIZE = 168;
const SMALL_CODE_SIZE = 62;

/**
 * Without a code there is no caption either, so the card never tells a reader to scan an empty
 * space.
 */
function captionedCode(code: Html | null, size: number, caption: string): Html | null {
  return code && html`<div class="card-code"><div style="width: ${size}px">${code}</div>${caption}</div>`;
}

/**
 * An empty UID and a failed rendering both end as null. The card is then still built, and a UID
 * that could not be drawn still stands there as text.
 */
async function uidCode(uid: string): Promise<Html | null> {
  const svg = uid && (await renderQrSvg(uid).catch(() => ''));
  return svg ? block('qr', new Html(svg)) : null;
}

/** Nobody can pay to a number alone, so it never stands without its `bank`. */
function accountRow({ iban, number, bic, bankName, currency }: StatementAccount, bank?: string | null): Html {
  // The account's own bank name wins. Because of the || an empty one also gives way to the
  // request's bank, and parts that are missing drop out of the line.
  const routing = joinPresent([bic && `BIC ${bic}`, bankName || bank, currency]);
  return html`<div class="card-account">${block('mono', groupDigits(iban || number))}${block('dim', routing)}</div>`;
}

/**
 * An empty UID takes its label away with it, so the column then starts at the accounts. A missing
 * list and an empty one both print the line that says there are none.
 */
async function mainRow(uid: string, { accounts, bankName }: StatementRequest): Promise<Html> {
  return html`<div class="card-main">
    <div class="card-details">
      ${uid && [block('label', 'Tolvik UID · pay me by handle'), block('card-uid mono', uid)]}
      ${block('label', 'Receiving accounts')}
      ${accounts?.length ? accounts.map((account) => accountRow(account, bankName)) : block('dim', 'No IBANs available.')}
    </div>
    ${captionedCode(await uidCode(uid), UID_CODE_SIZE, 'Scan for the Tolvik UID')}
  </div>`;
}

/**
 * Whether the link is signed decides three things together: the size of the code, the sentence
 * about scanning it and its caption. Change one and the others have to follow, or the card
 * promises a check that the code does not offer.
 */
async function foot(uid: string, meta: StatementMeta, data: StatementData, verify: VerifyLink): Promise<Html> {
  const code = await makeVerifyQrSvg(verify.url);
  // A signed link holds every account, and at the small size its modules are finer than a phone can read.
  const size = verify.signed ? verifyQrSize(code, data) : SMALL_CODE_SIZE;
  return html`<div class="card-foot">
    <div>
      Issued ${meta.issuedAt} by ${issuerName(meta.issuer)}.
      ${uid && 'Pay this holder by entering the Tolvik UID in Tolvik, or scan the code beside it.'}
      ${verify.signed && 'Signed — scan the code beside this to verify the holder + accounts.'}
      ${block('mono small dim', meta.hash)}
    </div>
    ${captionedCode(code, size, verify.signed ? 'Verify' : 'Reference')}
  </div>`;
}

/**
 * Gives back the HTML of the card, not a PDF. The main row and the foot are awaited because each
 * draws a QR code.
 */
export async function buildAccountCardPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  const holder = request.accountHolder;
  // An empty string falls through like a missing value, so the heading always has some text.
  const name = holder?.name || request.clientLabel || 'Tolvik account';
  // Trimming makes a UID of blanks count as none. The label, the scan code and the sentence on
  // paying by UID all test this one value, so they come and go together.
  const uid = text(holder?.tolvikUid).trim();
  return renderPage('Tolvik account card', CARD_CSS, [
    renderMasthead(meta, data.logoB64, 'Account card'),
    html`<div class="card-holder"><h2>${name}</h2>${block('party-line dim', holder?.address)}</div>`,
    await mainRow(uid, request),
    await foot(uid, meta, data, verify),
  ]);
}
