/** The You room: the signed-in person as the network service knows them. */
import { ExternalLink, QrCode } from 'lucide';
import type { SignInStatus } from '#core/sign-in/session';
import { activeMemberships, allAccess } from '#pages/companies/access';
import { myIdentityCard } from '#pages/company/checks/own-card';
import { orNull } from '#pages/kit/answers';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton, setButtonLabel } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { copyButton } from '#pages/kit/copy-button';
import { el, fill } from '#pages/kit/el';
import { grid, row } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { qrPicture } from '#pages/kit/qr';
import { mono, muted, strong, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { PASSWORD_PAGE_URL, SERVICE_NAME } from '#shared/addresses';
import { records } from '#shared/values';
import { addEmailFlow, confirmEmailFlow } from '../../chip/emails';
import { openSignOut } from '../../chip/sign-out';
import { getStatus, passkeyCapsOrNull } from '../../identity';
import { openSignIn } from '../../identity/opener';
import { mainEmail, type Person, signedInPerson } from '../../identity/words';
import { passkeysCard } from '../passkeys';
import { signinMethodsCard } from '../passkeys/methods';
import { add, emptyLine, leaveButton, lineCard, type RoomContext, roomHeader } from '../window/blocks';
import { openAccountDeletion } from './deletion';
import { shortUid, signedInOnWords, workRows } from './words';

/**
 * Works in two passes: what the sign-in status already tells is put up at once, and the cards that
 * need an answer from the bridge follow below. Cards appear in the order of the `add` calls, so
 * moving a call moves its card.
 */
export async function drawYou(ctx: RoomContext): Promise<void> {
  const status = getStatus();
  const person = signedInPerson(status);
  add(ctx, roomHeader('You', 'Your Tolvik account. The same on every Mac and phone you sign in to.'));
  // Without a signed-in person the room ends here, and nothing further is asked of the bridge.
  if (!status || !person) return add(ctx, signedOutCard(ctx));
  add(ctx, personCard(person), grid({ columns: 2, gap: 3 }, idCard(person.uid), emailCard(person, ctx.repaint)));

  // Both questions go out together, so the wait is as long as the slower one and not the sum. A
  // missing answer counts as "not offered" and leaves its card out.
  const [caps, offersMethods] = await Promise.all([passkeyCapsOrNull(), orNull(bridge.signinMethodsOffered())]);
  // The room may have been redrawn or left during the wait. Its body is then in use by another
  // drawing, and cards added now would land there.
  if (!ctx.alive()) return;
  add(ctx, caps?.manage && passkeysCard(caps, ctx.repaint), offersMethods && signinMethodsCard(ctx.signal));
  add(ctx, myIdentityCard(activeMemberships(allAccess()).map(({ companyUid }) => companyUid)));
  add(ctx, workCard(status), endingActs(ctx, person));
}

function signedOutCard(ctx: RoomContext): HTMLElement {
  return lineCard(
    'Not signed in',
    `Sign in with your ${SERVICE_NAME} account. There is no passphrase and no key to type.`,
    leaveButton(ctx, 'Sign in to Tolvik', openSignIn, 'primary'),
    avatar('', { size: 44 }),
  );
}

/**
 * The card is shown at once with the e-mail alone, and the number of devices is written in when it
 * arrives.
 */
function personCard(person: Person): HTMLElement {
  const email = mainEmail(person);
  const line = el('span', {}, email);
  // Not awaited, so a slow answer holds up no other card. A late one changes only this span, which
  // is why `alive` is not asked here. On a failure the plain e-mail stays.
  void orNull(bridge.peopleCall('devices')).then((answer) => {
    // Revoked devices stay in the answer but are not signed in. Of three records with one
    // `revoked_at`, two are counted.
    if (answer?.ok)
      line.textContent = signedInOnWords(email, records(answer.data).filter((device) => !device.revoked_at).length);
  });
  const changePassword = button(`Change password on ${SERVICE_NAME}`, {
    endIcon: ExternalLink,
    onClick: () => bridge.openExternal(PASSWORD_PAGE_URL),
  });
  // Uses `||` and not `??`, so that an empty name falls through to the e-mail, and an empty e-mail
  // to "You".
  const name = person.name || email || 'You';
  return lineCard(strong(name), line, changePassword, avatar(name, { size: 44 }));
}

/**
 * The short form is for reading. The copy button, the tooltip and the QR code carry the whole id.
 */
function idCard(uid: string): HTMLElement {
  const picture = el('div', { class: 'tca-qr', role: 'img', 'aria-label': 'QR code of your Tolvik ID' });
  const qrArea = row({ gap: 3 }, picture, muted(mono(uid)));
  qrArea.hidden = true;
  // `qrArea.hidden` is the only state. It is flipped first, and the label is then read from it, so
  // the two agree.
  const toggleQr = async (control: HTMLButtonElement) => {
    qrArea.hidden = !qrArea.hidden;
    setButtonLabel(control, qrArea.hidden ? 'Show QR' : 'Hide QR');
    // The picture is made when it is first wanted. Later presses find it in place and only show or
    // hide it.
    if (!picture.firstChild) fill(picture, await qrPicture(uid));
  };
  return card(
    { title: 'Your Tolvik ID', subtitle: 'Share it so a company can invite you, or pay you.', class: 'tcr-id' },
    row(
      { justify: 'space-between' },
      el('span', { class: 'k-mono', title: uid }, shortUid(uid)),
      row(
        {},
        copyButton(uid, { what: 'Tolvik ID', label: 'Copy', onCopied: () => toast('Tolvik ID copied') }),
        button('Show QR', { icon: QrCode, onClick: toggleQr }),
      ),
    ),
    qrArea,
  );
}

/**
 * An unconfirmed address is muted and has a chip that opens the entry of the code. Both flows get
 * `repaint`, because the card is built from the `Person` it was given and does not change by
 * itself.
 */
function emailCard({ emails }: Person, repaint: () => void): HTMLElement {
  const waiting = (email: string) =>
    chip('waiting for the code', 'warn', {
      title: 'Enter the code',
      onClick: () => confirmEmailFlow(email, false, repaint),
    });
  const lines = emails.map(({ email, confirmed }) =>
    row(
      { justify: 'space-between' },
      confirmed ? [truncated(email), chip('confirmed', 'ok')] : [muted(truncated(email)), waiting(email)],
    ),
  );
  return card(
    { title: 'Emails that sign you in' },
    lines.length > 0 ? lines : emptyLine('No email yet'),
    row(
      {},
      linkButton('Add an email', () => addEmailFlow(repaint)),
    ),
  );
}

function workCard(status: SignInStatus): HTMLElement {
  // `workRows` decides which companies are listed and in what order; here each row only becomes
  // three pieces of text.
  const rows = workRows(status, allAccess()).map(({ company, role, can }) =>
    el('div', { class: 'tcr-work' }, el('span', { class: 'k-list-title' }, company), el('span', {}, role), muted(can)),
  );
  return card(
    {
      title: 'Where you work, and what you can do there',
      flush: true,
      footer: muted('Your manager, or Tolvik, changes what you can do. Every change is written down for the company.'),
    },
    list(rows.length > 0 ? rows : emptyLine(`No company yet — a manager adds you on ${SERVICE_NAME}.`)),
  );
}

function endingActs(ctx: RoomContext, person: Person): HTMLElement {
  // `mainEmail` can be empty, and a `Leaver` says "no address" with null, so the empty string is
  // turned into null.
  const who = { name: person.name, email: mainEmail(person) || null, uid: person.uid };
  return row(
    { justify: 'space-between' },
    linkButton('Delete my Tolvik account…', () => openAccountDeletion(who), { attributes: { class: 'tcr-danger' } }),
    leaveButton(ctx, 'Sign out…', openSignOut),
  );
}
