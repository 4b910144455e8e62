/** What every printed document has: the page around it, a masthead, a cover band and a footer. */
import { distinctCompanyName } from '../fingerprint';
import type { AccountHolder, StatementMeta } from '../records';
import { issuerName } from '../vocabulary';
import { block, type Content, Html, html } from './html';
import { PAGE_CSS } from './styles';
import { partyKv } from './vocabulary';

export type CoverRow = readonly [label: string, value: string | number];

export interface CoverBand {
  holderLabel: string;
  holderHtml: Content;
  detailsLabel: string;
  coverRows: readonly CoverRow[];
}

const IDENTIFIER_LABELS = {
  registrationNumber: 'Registration no.',
  vatNumber: 'VAT no.',
  customerId: 'Customer ID',
  tolvikUid: 'Tolvik UID',
  email: 'Email',
};

/** The whole document. `css` holds the rules that it adds to those of every page. */
export function renderPage(title: string, css: string, body: Content): string {
  return html`<!doctype html>
<html lang="en-GB">
<head><meta charset="utf-8"><title>${title}</title><style>${new Html(PAGE_CSS + css)}</style></head>
<body>${body}</body>
</html>`.markup;
}

export function renderMasthead(meta: StatementMeta, logo: string, eyebrow = 'Statement of account'): Html {
  const name = issuerName(meta.issuer);
  const mark = logo ? html`<img src="data:image/svg+xml;base64,${logo}" alt="${name}">` : block('wordmark', name);
  return html`<header class="masthead">
    ${mark}
    <div><h1>${eyebrow}</h1><div class="doc-ref">${meta.ref}</div></div>
  </header>`;
}

/** The holder's name and address, then those of the named identifiers that the holder has. */
export function renderHolder(holder: AccountHolder, identifiers: readonly (keyof typeof IDENTIFIER_LABELS)[]): Html {
  return html`${block('party-name', holder.name)}
    ${block('party-line', distinctCompanyName(holder))}
    ${block('party-line', holder.address)}
    ${identifiers.map((field) => partyKv(IDENTIFIER_LABELS[field], holder[field]))}`;
}

export function renderCover({ holderLabel, holderHtml, detailsLabel, coverRows }: CoverBand): Html {
  return html`<div class="cover">
    <div>${block('label', holderLabel)}${holderHtml}</div>
    <div class="details">
      ${block('label', detailsLabel)}
      ${coverRows.map(([label, value]) => html`<div class="detail"><span>${label}</span><b>${value}</b></div>`)}
    </div>
  </div>`;
}

const FOOTER_STYLE =
  'display: flex; justify-content: space-between; width: 100%; padding: 0 12mm; font-size: 7px; color: #767676';

/** The line at the foot of every page. The printer fills in the page numbers. */
export function footerTemplate(meta: StatementMeta, title: string): string {
  return html`<div style="${FOOTER_STYLE}">
    <span>${issuerName(meta.issuer)} · ${title} · ${meta.ref}</span>
    <span>Page <span class="pageNumber"></span> of <span class="totalPages"></span></span>
  </div>`.markup;
}
