/** One member of a company: who they are, where else they work, and the ways to change their access. */

import { activeMemberships } from '#pages/companies/access';
import { personKycLine } from '#pages/company/checks/person-line';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { type ButtonOptions, button } from '#pages/kit/button';
import { chip, plainDot } from '#pages/kit/chip';
import { copyButton } from '#pages/kit/copy-button';
import { el, fill } from '#pages/kit/el';
import { onEnterKey, textInput } from '#pages/kit/field';
import { part, row, spacer, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { qrPicture } from '#pages/kit/qr';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { table } from '#pages/kit/table';
import { muted, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { Tone } from '#pages/kit/tone';
import { navigate } from '#pages/navigation/routes';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, plural } from '#shared/text';
import { openChangeRole } from './actions/change-role';
import { openMove } from './actions/move';
import { removeMember, suspendLabel, toggleSuspended } from './actions/standing';
import { openSwitches } from './actions/switches';
import { type PeopleContext, peopleCall } from './context';
import { type Member, peopleListOf } from './members';
import { personAvatar, roleChip } from './parts';
import { differing, roleLabel } from './roles';
import { dayLabel, displayName, firstName, stampLabel } from './words';

const NO_UID = 'UID on first sign-in';

/**
 * isHere tells the company the card was opened from, whose row reads “as Captain”, from the
 * others, which read “as Captain there”.
 */
interface CompanyRow {
  company: string;
  member: Member;
  isHere: boolean;
}

/**
 * Returns the frame at once and fills it when the picture is ready, so the card does not wait.
 * Without a uid there is nothing to encode, and the note takes its place.
 */
function qrPlace(uid: string | null, first: string): HTMLElement {
  if (!uid) return el('div', { class: 'pp-qr' }, muted(NO_UID));
  const place = el('div', { class: 'pp-qr', role: 'img', 'aria-label': `QR code of ${first}’s Tolvik UID` });
  void qrPicture(uid).then((picture) => fill(place, picture));
  return place;
}

function emailLine({ email, confirmed }: Member['person']['emails'][number]): HTMLElement {
  return row({ wrap: true }, email, confirmed ? chip('Confirmed', 'ok') : chip('Waiting for confirmation', 'warn'));
}

/**
 * Starts as a small opener that open() replaces with the input, the button and the note. The
 * caller redraws its list of addresses through onAdded, since this area knows nothing of it.
 */
function attachArea({ companyUid }: PeopleContext, uid: string, first: string, onAdded: (email: string) => void) {
  const input = textInput({ type: 'email', label: 'Email to attach', placeholder: 'name@example.com' });
  const note = el('div', { class: 'k-muted', 'aria-live': 'polite' });
  const attach = button('Attach', { kind: 'primary', onClick: send });
  const opener = button('+ Attach an email', { size: 'small', onClick: open });
  const area = stack({ gap: 1 }, row({}, opener, muted(`works once ${first} confirms it`)));
  // Enter presses the button instead of calling send, so both ways take the same path.
  onEnterKey(input, () => attach.click());

  function open(): void {
    fill(area, row({ class: 'pp-attach' }, input, attach), note);
    input.focus();
  }

  // The address is read once, before the call, so typing meanwhile cannot change what is reported
  // as added. After an error the input keeps its text, ready to be corrected; it is emptied only
  // on success.
  async function send(): Promise<void> {
    const email = input.value.trim();
    const answer = await peopleCall('attachEmail', companyUid, uid, email);
    if (!answer.ok) return fill(note, toned('bad', answer.error));
    onAdded(email);
    fill(note, `Added — ${first} gets a code at that address to confirm it.`);
    input.value = '';
  }

  return area;
}

function identity(context: PeopleContext, member: Member): HTMLElement {
  const { uid, emails } = member.person;
  const first = firstName(displayName(member));
  // Kept as an array so that a newly attached address can join it. Redrawing from it also clears
  // “No email on file” after the first one.
  const lines = emails.map(emailLine);
  const addresses = stack({ gap: 1 }, lines.length > 0 ? lines : muted('No email on file'));
  const onAdded = (email: string) => {
    // Shown as waiting at once, without reading the member again, because the person has yet to
    // enter the code sent to that address.
    lines.push(emailLine({ email, confirmed: false }));
    fill(addresses, lines);
  };
  // Null without a uid, and the row then has no copy button. Attaching an email depends on the uid
  // in the same way, as the call needs it.
  const copy = uid && copyButton(uid, { what: 'UID', label: 'Copy', onCopied: () => toast('Tolvik UID copied') });
  return row(
    { gap: 6, align: 'start' },
    qrPlace(uid, first),
    stack(
      { gap: 4 },
      part('Tolvik UID', row({ gap: 3 }, uid ? el('span', { class: 'pp-uid' }, uid) : muted(NO_UID), copy)),
      part('Emails', addresses, uid && attachArea(context, uid, first, onAdded)),
    ),
  );
}

/**
 * Gives null when the overview cannot be had or no profile belongs to this person; openPersonCard
 * then leaves the block out.
 */
async function crewBlock({ mcId }: PeopleContext, uid: string, sheet: Surface): Promise<HTMLElement | null> {
  const overview = await orNull(bridge.crewOverview(mcId));
  // Only the member's uid is lowered, so the match relies on personUid being in lower case
  // already.
  const profile = overview?.profiles.find(({ personUid }) => personUid === uid.toLowerCase());
  if (!overview || !profile) return null;
  // The card closes first, so that it does not stay open over the payroll page.
  const onClick = () => {
    sheet.close();
    navigate({ mcId, module: 'payroll', params: { person: profile.key } });
  };
  // Contract and payslips are mentioned only when the overview says that the reader has access to
  // pay.
  const words = `${profile.name} is on the payroll here — certificates${overview.access.pay ? ', contract and payslips' : ''}.`;
  return part('Crew profile', row({ gap: 3 }, words, button('Open their crew profile', { size: 'small', onClick })));
}

/**
 * Counts the switches that go against the role: for a captain, one that allows a captain's default
 * adds nothing, and one that denies it adds one. At zero the role's name says it all.
 */
function accessCell({ member, isHere }: CompanyRow): HTMLElement {
  const role = roleLabel(member.role);
  const { length } = differing(member);
  if (length > 0) return toned('warn', `${plural(length, 'switch differs', 'switches differ')} from ${role}`);
  return muted(isHere ? `as ${role}` : `as ${role} there`);
}

/**
 * Anything other than suspended or invited is shown as Active.
 */
function statusChip({ status }: Member): HTMLElement {
  if (status === 'suspended') return chip('Suspended', 'bad');
  return status === 'invited' ? chip('Invited') : chip('Active', 'ok');
}

/**
 * openPersonCard keeps the returned table, to put in more rows once the other companies have
 * answered.
 */
function companiesTable(rows: CompanyRow[]) {
  return table<CompanyRow>({
    label: 'Companies',
    columns: [
      { title: 'Company', wrap: true, cell: ({ company }) => company },
      { title: 'Role', cell: ({ member }) => roleChip(member.role) },
      { title: 'Title', wrap: true, cell: ({ member }) => member.title ?? '—' },
      { title: 'Since', cell: ({ member }) => dayLabel(member.since) },
      {
        title: 'Status',
        cell: ({ member }) => statusChip(member),
      },
      { title: 'Access', cell: accessCell },
    ],
    rows,
    dense: true,
  });
}

/**
 * Asks all the companies at the same time and keeps their order, whichever answers first. A
 * company that refuses, or does not list this uid, gives an empty array, which flat() removes, so
 * one refusal does not cost the other rows.
 */
async function otherCompanies({ elsewhere }: PeopleContext, uid: string): Promise<CompanyRow[]> {
  const asked = activeMemberships(elsewhere).map(async ({ companyUid, companyName }) => {
    const answer = await peopleCall('list', companyUid);
    const member = answer.ok && peopleListOf(answer.data).members.find(({ person }) => person.uid === uid);
    return member ? [{ company: companyName || companyUid, member, isHere: false }] : [];
  });
  return (await Promise.all(asked)).flat();
}

/**
 * The newest entry comes first. The one on a change needs both the name and the time, and is left
 * out if either is null.
 */
function history({ company }: PeopleContext, { changedBy, updatedAt, role, since, status }: Member): HTMLElement {
  const entry = (tone: Tone, title: string, subtitle: string, when: string) =>
    listRow({ start: plainDot(tone), title, subtitle, end: muted(when) });
  return list(
    changedBy &&
      updatedAt &&
      entry('busy', `Access last changed on ${company}`, `by ${changedBy}`, stampLabel(updatedAt)),
    // Whoever's access has changed may have joined in another role.
    entry(
      'ok',
      `${status === 'invited' ? 'Invited to' : 'Joined'} ${company}${changedBy ? '' : ` as ${roleLabel(role)}`}`,
      `on ${SERVICE_NAME}`,
      dayLabel(since),
    ),
  );
}

/**
 * The buttons share one shape: close this card, then start the action with the same context and
 * member.
 */
function footerButtons(context: PeopleContext, member: Member, sheet: Surface): HTMLElement[] {
  const action = (label: string, run: typeof openMove, options: ButtonOptions = {}) =>
    button(label, {
      ...options,
      // Set after the spread options, so no option can replace the closing of the card.
      onClick: () => {
        sheet.close();
        return run(context, member);
      },
    });
  return [
    action('Change role…', openChangeRole, { kind: 'primary' }),
    action('What they can do…', openSwitches),
    action('Move to…', openMove),
    action(suspendLabel(member), toggleSuspended),
    spacer(),
    action(`Remove from ${context.company}`, removeMember, { kind: 'caution' }),
  ];
}

/**
 * Draws the card from what the list already holds, then adds what has to be asked for. The title
 * and the buttons are therefore there at once, however slow the other answers are.
 */
export function openPersonCard(context: PeopleContext, member: Member): void {
  const { company, mcId } = context;
  const { uid } = member.person;
  const name = displayName(member);
  const subtitle = joinPresent([
    `${roleLabel(member.role)} on ${company}`,
    member.since && `since ${dayLabel(member.since)}`,
  ]);
  const sheet = sheetSurface({ title: name, subtitle, width: 880, className: 'pp-card' });
  // The avatar goes into the element around the sheet's actions, ahead of everything else in it.
  sheet.actions.parentElement?.prepend(personAvatar(member, { big: true }));

  const here = { company, member, isHere: true };
  const companies = companiesTable([here]);
  // Held in a variable because the crew profile is later inserted right before it.
  const companiesBlock = part('Companies', companies);
  const check = personKycLine(mcId, uid, name);
  fill(
    sheet.root,
    identity(context, member),
    check && part('Identity check', check),
    companiesBlock,
    part('History', history(context, member)),
    muted('Every change, with who made it and from which device, is on the company’s access register.'),
  );
  fill(sheet.footer, footerButtons(context, member, sheet));
  // Lets a script focus the content without making it a stop for the Tab key. It has to be set
  // before focus(), which a plain element otherwise ignores.
  sheet.root.tabIndex = -1;
  sheet.root.focus();

  // Both lookups below find the person by uid, so before the first sign-in there is nothing to
  // ask.
  if (!uid) return;
  void crewBlock(context, uid, sheet).then((crew) => crew && companiesBlock.before(crew));
  // setRows gets the whole list, so this company's row is passed again to stay on top. The two
  // lookups do not depend on each other and may finish in either order.
  void otherCompanies(context, uid).then((others) => companies.setRows([here, ...others]));
}
