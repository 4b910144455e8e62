/** The limit up to which a company pays a request with one press. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { amountInput, field, fieldGrid } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { minorAsDecimal, typedMinorStr } from '#shared/payment-requests/new-request';
import type { QrLimit } from '#shared/payment-requests/records';
import { currencyList } from './parts';
import { minorMoney } from './words';

/**
 * Taken from what the bridge call resolves to, so the type follows the bridge and needs no change
 * of its own here.
 */
export type PayreqRights = Awaited<ReturnType<typeof bridge.payreqCan>>;

/**
 * Ends in a dash on purpose: limitSheet joins it to the half sentence in `above`, which differs
 * for a personal account. Reword the two together.
 */
const ONE_PRESS =
  'A Tolvik-verified request within this amount is paid with one press. Above it — or in another currency —';
const NEW_PAYEE = 'A new payee can be paid 24 hours after it was added.';

/** Null where QR pay is not on. */
export async function readRights(mcId: number): Promise<PayreqRights | null> {
  // The feature flag is asked first, and the rights are not requested while it is off. A failure
  // of either call ends in null, so callers treat "could not be read" exactly like "not on".
  const flags = await bridge.featureFlags().catch(() => null);
  const rights = flags?.qr_pay ? await bridge.payreqCan(mcId).catch(() => null) : null;
  return rights?.on ? rights : null;
}

/**
 * A profile that cannot be read counts as not personal, which leaves the personal limit card
 * hidden.
 */
export async function isPersonal(mcId: number): Promise<boolean> {
  const profile = await bridge.accountProfileGet(mcId).catch(() => null);
  return profile?.entityType === 'personal';
}

/**
 * A rejected call is turned into the same shape as a refusal, so callers test `ok` and need no
 * catch of their own. `as const` keeps `ok` as the literal false, which lets that test narrow the
 * type.
 */
export function readCode(mcId: number, rotate: boolean) {
  return bridge
    .payreqCompanyQr(mcId, rotate)
    .catch((error) => ({ ok: false, off: false, error: ipcErrorText(error) }) as const);
}

export function limitWords({ amountMinor, currency }: QrLimit): string {
  return minorMoney(amountMinor, currency);
}

export function changeButton(
  mcId: number,
  limit: QrLimit,
  personal: boolean,
  repaint: () => Promise<void>,
): HTMLElement {
  // Repaints only after a save, since limitSheet answers false when it was left; `repaint` must
  // read the limit again, because the `limit` held here is the old one.
  return button('Change…', {
    async onClick() {
      if (await limitSheet(mcId, limit.amountMinor, limit.currency, personal)) await repaint();
    },
  });
}

/** Answers whether a new limit was saved. A limit of 0 pays nothing with one press. */
function limitSheet(mcId: number, amountMinor: string, currency: string, personal = false): Promise<boolean> {
  // Zero is written as a plain "0", the very text that onSubmit lets through without parsing, so a
  // sheet opened on a limit of 0 can be saved unchanged.
  const amount = amountInput({ value: Number(amountMinor) === 0 ? '0' : minorAsDecimal(amountMinor, currency) });
  const currencies = currencyList(currency);

  // Answers the refusal as text, or null once saved. The toast words the limit that came back in
  // the answer, not the one that was typed.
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
      // "0" skips typedMinorStr and goes to save as it is. Other text is parsed in the chosen
      // currency, and null from the parser becomes an objection on the amount field.
      const minor = amount.value.trim() === '0' ? '0' : typedMinorStr(amount.value, currencies.value);
      return minor === null ? { error: 'Type an amount (for example 1,000.00).', field: amount } : save(minor);
    },
  }).done;
}

/** For the Settings window. It stays hidden unless the company is a personal account with QR pay. */
export function personalQrLimitCard(mcId: number, alive: () => boolean): HTMLElement {
  const host = el('div', { hidden: '' });

  async function paint(): Promise<void> {
    // `alive` is asked again after each wait, because the window may have moved on meanwhile; here
    // a dead one also spares the reading of rights.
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
