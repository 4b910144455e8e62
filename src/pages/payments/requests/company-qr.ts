/** The company's standing QR code, and the limit up to which it pays a request with one press. */

import { openSettingsModal } from '#pages/account/settings/window';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, fieldGrid } from '#pages/kit/field';
import { ibanGrouped, ipcErrorText } from '#pages/kit/format';
import { divider, row, stack } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { mono, muted, prose, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { minorAsDecimal, typedMinorStr } from '#shared/payment-requests/new-request';
import type { CompanyQr, QrLimit } from '#shared/payment-requests/records';
import { assuranceBadge, copyLinkButton, currencyList, drawQr, qrCard } from './parts';
import { showToPayer } from './show-to-payer';
import { minorMoney } from './words';

type PayreqRights = Awaited<ReturnType<typeof bridge.payreqCan>>;

const TITLE = 'Pay by Tolvik QR';
const ONE_PRESS =
  'A Tolvik-verified request within this amount is paid with one press. Above it — or in another currency —';
const NEW_PAYEE = 'A new payee can be paid 24 hours after it was added.';

/** Null where QR pay is not on. */
async function readRights(mcId: number): Promise<PayreqRights | null> {
  const flags = await bridge.featureFlags().catch(() => null);
  const rights = flags?.qr_pay ? await bridge.payreqCan(mcId).catch(() => null) : null;
  return rights?.on ? rights : null;
}

async function isPersonal(mcId: number): Promise<boolean> {
  const profile = await bridge.accountProfileGet(mcId).catch(() => null);
  return profile?.entityType === 'personal';
}

function readCode(mcId: number, rotate: boolean) {
  return bridge
    .payreqCompanyQr(mcId, rotate)
    .catch((error) => ({ ok: false, off: false, error: ipcErrorText(error) }) as const);
}

function limitWords({ amountMinor, currency }: QrLimit): string {
  return minorMoney(amountMinor, currency);
}

function changeButton(mcId: number, limit: QrLimit, personal: boolean, repaint: () => Promise<void>): HTMLElement {
  return button('Change…', {
    async onClick() {
      if (await limitSheet(mcId, limit.amountMinor, limit.currency, personal)) await repaint();
    },
  });
}

/** Hidden until it has something to show. `alive` says whether its screen is still there. */
export function companyQrCard(mcId: number, alive: () => boolean): HTMLElement {
  const host = el('div', { hidden: '' });
  const show = (content: Content) => {
    fill(host, content);
    host.hidden = !content;
  };

  async function paint(rotate = false): Promise<void> {
    const rights = await readRights(mcId);
    if (!rights || !alive()) return;
    const [answer, personal] = await Promise.all([readCode(mcId, rotate), isPersonal(mcId)]);
    if (!alive()) return;
    if (!answer.ok) return show(!answer.off && card({ title: TITLE }, muted(answer.error)));

    const { qr } = answer;
    const code = qrCard('small');
    const body = row(
      { gap: 4, align: 'start' },
      code,
      aboutCode(mcId, qr, rights, () => paint(true)),
    );
    show(
      card(
        { title: TITLE, chips: assuranceBadge(qr) },
        stack({}, body, divider(), limitRow(qr.qrLimit, rights, personal)),
      ),
    );
    void drawQr(code, qr.url, true);
    if (rotate) toast('A new company QR — the old one no longer works');
  }

  function limitRow(limit: QrLimit, rights: PayreqRights, personal: boolean): HTMLElement {
    const onePress = `${limitWords(limit)} · one press up to this`;
    if (personal) {
      const end = button('Open Settings…', { onClick: () => openSettingsModal('companies') });
      return listRow({ title: 'Your QR limit', subtitle: `${onePress} — raise it in Settings`, end, wrap: true });
    }
    const end = rights.limit && changeButton(mcId, limit, false, paint);
    return listRow({
      title: 'QR limit',
      subtitle: `${onePress}, above it a manager or an owner approves`,
      end,
      wrap: true,
    });
  }

  void paint();
  return host;
}

function aboutCode(mcId: number, qr: CompanyQr, rights: PayreqRights, rotate: () => Promise<void>): HTMLElement {
  async function askToRotate(): Promise<void> {
    const message = 'A new code is made. The old one — printed, on a sticker, in a mail — stops at once.';
    if (await confirmSheet({ title: 'Rotate the company QR?', message, confirmLabel: 'Rotate', danger: true }))
      await rotate();
  }
  const show = () => void showToPayer(mcId, { company: qr }, { companyName: qr.name, canRequest: rights.request });
  return stack(
    { gap: 2 },
    strong(qr.name),
    prose(
      'Your standing QR: a payer scans it, types the amount and pays you. It carries no amount, name or IBAN — Tolvik shows your verified details.',
    ),
    qr.payee.iban && muted(mono(ibanGrouped(qr.payee.iban))),
    row(
      { wrap: true },
      button('Show to the payer', { onClick: show }),
      copyLinkButton(qr.url),
      rights.rotate && button('Rotate…', { onClick: askToRotate }),
    ),
  );
}

/** Answers whether a new limit was saved. A limit of 0 pays nothing with one press. */
export function limitSheet(mcId: number, amountMinor: string, currency: string, personal = false): Promise<boolean> {
  const amount = amountInput({ value: Number(amountMinor) === 0 ? '0' : minorAsDecimal(amountMinor, currency) });
  const currencies = currencyList(currency);

  async function save(minor: string): Promise<string | null> {
    const answer = await bridge.payreqSetLimit(mcId, minor, currencies.value);
    if (!answer.ok) return answer.error;
    toast(`${personal ? 'Your QR limit is' : 'The QR limit is'} ${limitWords(answer.qrLimit)}`);
    return null;
  }

  const above = personal ? `raise it here first. ${NEW_PAYEE}` : 'a manager or an owner approves it first.';
  return formSheet({
    title: personal ? 'Your QR limit' : 'QR limit',
    width: 420,
    body: [fieldGrid(2, field('Up to', amount), field('Currency', currencies)), sheetNote(`${ONE_PRESS} ${above}`)],
    focus: amount,
    onSubmit() {
      const minor = amount.value.trim() === '0' ? '0' : typedMinorStr(amount.value, currencies.value);
      return minor === null ? { error: 'Type an amount (for example 1,000.00).', field: amount } : save(minor);
    },
  }).done;
}

/** For the Settings window. It stays hidden unless the company is a personal account with QR pay. */
export function personalQrLimitCard(mcId: number, alive: () => boolean, style?: string): HTMLElement {
  const host = el('div', { hidden: '', style });

  async function paint(): Promise<void> {
    const rights = (await isPersonal(mcId)) && alive() ? await readRights(mcId) : null;
    if (!rights) return;
    const answer = await readCode(mcId, false);
    if (!answer.ok || !alive()) return;
    const limit = answer.qr.qrLimit;
    const heading = {
      title: 'Your QR limit',
      subtitle: `${limitWords(limit)} · one press up to this`,
      actions: rights.limit && changeButton(mcId, limit, true, paint),
    };
    const hint = `A Tolvik-verified request within it is paid with one press. Above it, raise it here first — nobody else approves in a personal account. ${NEW_PAYEE}`;
    fill(host, card(heading, muted(hint)));
    host.hidden = false;
  }

  void paint();
  return host;
}
