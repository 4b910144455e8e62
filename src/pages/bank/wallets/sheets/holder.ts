/** Who holds the accounts, and the uid by which others can pay the company. */
import { SERVICE_NAME } from '#shared/addresses';
import './sheets.css';
import type { PayDirectoryStatus } from '#core/payments/directory';
import { can } from '#pages/companies/access';
import { openCompanyCard } from '#pages/company/card/open';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Content, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { qrPicture } from '#pages/kit/qr';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { promptSecret } from '#pages/kit/sheets/prompt';
import { mono, muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { oneLine } from '#shared/text';
import { panelHolderName } from '../../holder-name';
import { bankState } from '../../state';
import { resolvedRegVat } from '../statement-holder';
import { sheetBox } from './parts';

/**
 * Opens at once with what the state holds; the QR picture and the directory status arrive later in
 * their own places. Without a company there is no pointer to its card, and the UID box falls back
 * to the `noUid` words.
 */
export function openHolderSheet(): void {
  const { company } = bankState.scope;
  // A UID of nothing but spaces trims to an empty string and counts as none.
  const uid = bankState.currentClientMeta?.tolvik_uid?.trim();
  if (company !== null) offerHolderToProfile(company);
  // `sheet` is assigned further down and read only when a button is pressed. Calling this before
  // `openSheet` has returned would throw.
  const close = () => sheet.close();
  const done = button('Done', { kind: 'primary', onClick: close });
  const noUid =
    'No Tolvik UID yet. Add one in Edit account to be paid by handle and to share a read-only view of this account.';
  const card = sheetCard({
    title: 'Account holder',
    note: 'The registered owner of these accounts, as held by the bank.',
    body: [
      holderFacts(),
      company !== null && companyCardPointer(company, close),
      sheetBox('Tolvik UID', null, uid && company !== null ? uidRows(company, uid) : muted(noUid)),
    ],
    footer: done,
    width: 440,
  });
  const sheet = openSheet({ card, focus: done });
}

/** The bank's facts fill the profile's gaps. The sheet shows nothing of it, so the outcome does not matter here. */
function offerHolderToProfile(company: number): void {
  if (!bankState.holderIdentity) return;
  // Only these four facts are passed on; the customer ID stays out of the profile. `orNull` keeps
  // a failed call from surfacing as an unhandled rejection.
  const { companyName, address, registrationNumber, vatNumber } = bankState.holderIdentity;
  void orNull(bridge.companyProfileSeedHolder(company, { companyName, address, registrationNumber, vatNumber }));
}

/**
 * The order of the keys is the order of the rows, and a fact without a value gets none. The
 * Company row appears only when the company's name differs from the name shown above it.
 */
function holderFacts(): HTMLElement {
  const { holderIdentity: identity, currentClientMeta: client } = bankState;
  const name = panelHolderName();
  const { registrationNumber, vatNumber } = resolvedRegVat(client, identity);
  const facts = {
    Name: name,
    Company: identity?.companyName === name ? undefined : identity?.companyName,
    'Registered address': identity?.address,
    'Registration no.': registrationNumber,
    'VAT no.': vatNumber,
    'Customer ID': identity?.customerId,
  };
  return keyValues(Object.entries(facts).map(([key, value]) => (value ? [key, oneLine(value)] : null)));
}

function companyCardPointer(company: number, close: () => void): HTMLElement {
  // Closes this sheet first, so that the company card does not open on top of it.
  const openCard = () => {
    close();
    openCompanyCard(company);
  };
  return stack(
    { gap: 2 },
    muted(
      `The company’s legal name, numbers, addresses, tax registrations, bank details and documents are on its company card — edited there, synced with ${SERVICE_NAME}.`,
    ),
    button('Open the company card', { onClick: openCard }),
  );
}

function uidRows(company: number, uid: string): Content {
  const copy = () => copyAndSay(uid, 'Tolvik UID copied', 'Could not copy');
  const code = el('div', { class: 'wallet-qr' });
  // The box is placed empty and filled once the picture is ready, so the rest of the sheet does
  // not wait for it.
  void qrPicture(uid).then((picture) => fill(code, picture));
  const share = 'Share this handle so others can pay you by UID or open a read-only view. It’s not a secret.';
  return [
    row({ justify: 'space-between' }, mono(uid), button('Copy', { size: 'small', onClick: copy })),
    row({ gap: 4, justify: 'space-between' }, muted(share), code),
    publishRow(company),
    muted(
      'Publishing shares your receiving details (name + IBAN + bank) so anyone holding your UID can pay you. Opt-in.',
    ),
  ];
}

/**
 * The first match wins. A missing right to hold comes before everything else, so such a colleague
 * reads about the role even when the entry is published.
 */
function directoryChip(company: number, { canPublish, published, needsPassphrase }: PayDirectoryStatus): HTMLElement {
  if (!can(company, 'bank.hold')) return chip('Your role does not publish this company’s receiving details.');
  if (!canPublish) return chip('Needs a Tolvik UID', 'warn');
  if (published) return chip('Published', 'ok');
  return chip(needsPassphrase ? 'Set a passphrase to publish' : 'Not published');
}

/**
 * `needsPassphrase` links the two inner functions: `paintStatus` sets it from the latest status
 * and `publish` reads it to decide whether to prompt. Until a status has arrived it is false.
 */
function publishRow(company: number): HTMLElement {
  const standing = el('span', { class: 'wallet-directory', role: 'status' }, chip('…'));
  const publishButton = button('Publish to directory', { onClick: publish });
  let needsPassphrase = false;

  async function paintStatus(): Promise<void> {
    const status = await orNull(bridge.payDirectoryStatus(company));
    fill(standing, status && directoryChip(company, status));
    // After a failed read the button and `needsPassphrase` keep what they had.
    if (!status) return;
    needsPassphrase = status.needsPassphrase;
    publishButton.disabled = !status.canPublish;
    if (status.published) setButtonLabel(publishButton, 'Re-publish');
  }

  async function publish(): Promise<void> {
    // Undefined means no passphrase is needed, and publishing goes on without one. Null means the
    // prompt was left without an answer, so nothing is sent.
    const passphrase = needsPassphrase ? await askPassphrase() : undefined;
    if (passphrase === null) return;
    fill(standing, chip('Publishing…', 'busy'));
    const answer = await orRefusal(bridge.payDirectoryPublish(company, passphrase));
    // A refusal ends here without a repaint, so its chip stays visible and the button can be
    // pressed again.
    if (!answer.ok) {
      fill(standing, chip(answer.error || 'Failed', 'bad', { title: answer.error }));
      return toast(answer.error || 'Publish failed', { tone: 'error' });
    }
    toast(answer.warning ? 'Saved — external pay-by-UID not live yet' : 'Published to the Tolvik directory');
    await paintStatus();
    // Has to follow the repaint, which fills the same place with the plain status and would wipe
    // the warning.
    if (answer.warning) fill(standing, chip(answer.warning, 'warn', { title: answer.warning }));
  }

  // Not awaited: the row is returned with the “…” chip, which the status replaces.
  void paintStatus();
  return row({}, publishButton, standing);
}

/**
 * The confirm button reads “Publish” because `publish` goes straight on with the answer, with no
 * further question.
 */
function askPassphrase(): Promise<string | null> {
  return promptSecret({
    title: 'Set a sync passphrase',
    message:
      'This passphrase signs your directory entry and encrypts your Tolvik sync (the read-only Lanternwick view). Keep it safe — it can’t be recovered.',
    label: 'Sync passphrase',
    confirmLabel: 'Publish',
  });
}
