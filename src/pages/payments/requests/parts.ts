/** The pieces that the screens of payment requests share. */
import './requests.css';
import { headlineAmount } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { copyButton } from '#pages/kit/copy-button';
import { el, fill } from '#pages/kit/el';
import { select, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { svgPicture } from '#pages/kit/qr';
import { STEP_STATES, timeline } from '#pages/kit/steps';
import { unique } from '#shared/collections';
import type { CompanyQr, Payreq } from '#shared/payment-requests/records';
import { isUuid } from '#shared/values';
import { qrWithMark } from './qr-mark';
import { assuranceChip, CURRENCIES, minorMoney, payreqSteps } from './words';

const TYPED_UID = 'typed';

/** The text that each host is to show, so that a slow drawing never covers a newer one. */
const wantedCodes = new WeakMap<HTMLElement, string>();

/** An amount as a headline figure, with its cents in smaller type. */
export function ivyAmount(minor: string | null, currency: string | null): HTMLElement {
  return headlineAmount(minor && currency ? minorMoney(minor, currency) : '—', { large: true });
}

/** The white card that a code stands on in both themes. */
export function qrCard(size: 'small' | 'large'): HTMLElement {
  return el('div', { class: 'pay-qr', 'data-size': size });
}

export async function drawQr(host: HTMLElement, content: string, withMark: boolean): Promise<void> {
  wantedCodes.set(host, content);
  const svg = await bridge.qrSvg(content, { level: withMark ? 'H' : 'M' }).catch(() => null);
  if (!host.isConnected || wantedCodes.get(host) !== content) return;
  if (!svg) return fill(host, el('span', {}, 'The code could not be drawn'));
  fill(host, withMark ? svgPicture(qrWithMark(svg), 'Tolvik QR code') : svgPicture(svg, 'SEPA payment code'));
}

/** Puts a sign in the place of a code. */
export function clearQr(host: HTMLElement, sign: string): void {
  wantedCodes.delete(host);
  fill(host, el('strong', {}, sign));
}

export function assuranceBadge(payee: Payreq | CompanyQr): HTMLElement {
  const { text, tone } = assuranceChip(payee);
  return chip(text, tone, { title: text });
}

export function copyLinkButton(link: string): HTMLElement {
  return copyButton(link, { what: 'the link', label: 'Copy link' });
}

/** The four steps of a request, or the sentence that closed it. */
export function requestProgress(request: Payreq): HTMLElement {
  const { steps, closed } = payreqSteps(request);
  if (closed) return row({}, chip(closed, request.state === 'declined' ? 'bad' : 'neutral'));
  return timeline(
    'Progress',
    steps.map(({ text, at, now }) => ({ label: text, end: at, state: STEP_STATES[now] })),
  );
}

export function currencyList(wanted = 'EUR'): HTMLSelectElement {
  // A limit in zlotys that is opened and saved again stays in zlotys.
  const choices = unique([wanted, ...CURRENCIES]).map((value) => ({ value, label: value }));
  return select(choices, { value: wanted });
}

/** Chooses the company that is to pay: one on this Mac, or any by its uid. `nobody` words the choice of none. */
export function companyChoice(nobody?: string) {
  const typed = textInput({ placeholder: '9f1c2a40-…', label: 'Tolvik UID', mono: true });
  const other = el('option', { value: TYPED_UID }, 'A Tolvik UID…');
  const list = el('select', {}, nobody && el('option', { value: '' }, nobody), other);
  const follow = () => {
    typed.hidden = list.value !== TYPED_UID;
  };
  list.addEventListener('change', () => {
    follow();
    if (!typed.hidden) typed.focus();
  });
  follow();
  const uid = () => (typed.hidden ? list.value : typed.value.trim().toLowerCase());
  return {
    element: stack({ gap: 2 }, list, typed),
    /** Empty for nobody. */
    uid,
    offer(companies: readonly { uid: string; name: string }[]): void {
      other.before(...companies.map((company) => el('option', { value: company.uid }, company.name)));
      if (!nobody) list.selectedIndex = 0;
      follow();
    },
    objection() {
      if (typed.hidden || isUuid(uid())) return null;
      return { error: 'A Tolvik UID looks like 9f1c2a40-0000-4a00-8000-00000000a001.', field: typed };
    },
  };
}

export function sentWords(to: NonNullable<Payreq['to']>): string {
  return `Sent to ${to.name} — it is in their To Pay`;
}
