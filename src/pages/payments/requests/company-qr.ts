/** The company's standing QR code. */

import { openSettingsModal } from '#pages/account/settings/window';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { ibanGrouped } from '#pages/kit/format';
import { divider, row, stack } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { mono, muted, prose, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { CompanyQr, QrLimit } from '#shared/payment-requests/records';
import { assuranceBadge, copyLinkButton, drawQr, qrCard } from './parts';
import { changeButton, isPersonal, limitWords, type PayreqRights, readCode, readRights } from './qr-limit';
import { showToPayer } from './show-to-payer';

const TITLE = 'Pay by Tolvik QR';

/** Hidden until it has something to show. `alive` says whether its screen is still there. */
export function companyQrCard(mcId: number, alive: () => boolean): HTMLElement {
  const host = el('div', { hidden: '' });
  // Fills the host and sets its visibility in one step, so false or null both empties the card and
  // hides it.
  const show = (content: Content) => {
    fill(host, content);
    host.hidden = !content;
  };

  // Reads everything again and rebuilds the card. `rotate` is false by default because true makes
  // `readCode` replace the code; only the confirmed “Rotate…” passes true.
  async function paint(rotate = false): Promise<void> {
    const rights = await readRights(mcId);
    // Without rights the code is not even asked for, and the card stays as it was.
    if (!rights || !alive()) return;
    const [answer, personal] = await Promise.all([readCode(mcId, rotate), isPersonal(mcId)]);
    // Checked again because the screen may have gone during the second wait.
    if (!alive()) return;
    // When the feature is off the card hides without a word; another failure keeps the title and
    // shows its error.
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
    // Drawn into `code` after the card is in place, and not waited for, so the name and limit
    // appear without it.
    void drawQr(code, qr.url, true);
    // Said only here, after a good answer, because a failed rotation has returned above.
    if (rotate) toast('A new company QR — the old one no longer works');
  }

  // In a personal company the limit is changed in Settings, so the row leads there whatever
  // `rights.limit` says. Elsewhere that right decides whether a change button appears.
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

/**
 * Shows what the payer will see and the actions on the code. `rotate` comes from the card, which
 * redraws itself with the new code.
 */
function aboutCode(mcId: number, qr: CompanyQr, rights: PayreqRights, rotate: () => Promise<void>): HTMLElement {
  async function askToRotate(): Promise<void> {
    const message = 'A new code is made. The old one — printed, on a sticker, in a mail — stops at once.';
    // Codes already printed or mailed stop working, so nothing happens until this is confirmed.
    if (await confirmSheet({ title: 'Rotate the company QR?', message, confirmLabel: 'Rotate', danger: true }))
      await rotate();
  }
  // The right to request goes along, so that the payer's view knows whether this person may make
  // requests.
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
