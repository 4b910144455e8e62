/** What the sheets that connect a bank have in common. */
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { sheetNote } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import { mailtoLink } from '#shared/mailto';
import './connect.css';

interface ConnectCard {
  logo: Content;
  title: string;
  subtitle: HTMLElement;
  body: Content;
  buttons: Content;
  /** The other ways on, under the buttons. */
  links: Content;
  width: number;
}

export function connectCard({ logo, title, subtitle, body, buttons, links, width }: ConnectCard): HTMLElement {
  const head = el(
    'div',
    { class: 'bank-connect-head' },
    el('div', { class: 'bank-connect-logo' }, logo),
    el('h3', {}, title),
    subtitle,
  );
  return el(
    'div',
    { class: 'modal sheet', style: `width: ${width}px` },
    el('div', { class: 'sheet-body' }, head, body),
    el('div', { class: 'sheet-footer' }, buttons),
    el('div', { class: 'bank-connect-links' }, links),
  );
}

/** A line that ends in the support address, as a link that starts an e-mail. */
export function supportLine(lead: string, mail: { to: string; subject: string; body?: string }): HTMLElement {
  const { to, subject, body } = mail;
  const write = () => bridge.openExternal(mailtoLink(to, subject, body)).catch(() => toast(`Write to ${to}`));
  return sheetNote(lead, linkButton(to, write));
}
