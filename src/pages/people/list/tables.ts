/** The table of those who administer people, and the shorter one that everybody else sees. */
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { openMenu } from '#pages/kit/menu';
import { type Column, table } from '#pages/kit/table';
import { muted, strong, toned, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { now } from '#shared/clock';
import { openChangeRole } from '../actions/change-role';
import { openMove } from '../actions/move';
import { removeMember, suspendLabel, toggleSuspended } from '../actions/standing';
import { openSwitches } from '../actions/switches';
import { type PeopleContext, peopleCall } from '../context';
import type { Member, PeopleList } from '../members';
import { personAvatar } from '../parts';
import { openPersonCard } from '../person-card';
import { openRoleGuide } from '../role-guide';
import { canSummary, roleLabel } from '../roles';
import { displayName } from '../words';
import {
  activeMembers,
  deviceWords,
  lastSeenWords,
  managersRows,
  type PersonRow,
  standingWords,
  whomToAsk,
} from './model';

/**
 * Builds the two people tables from one list. Those who administer people see everyone, with a
 * click for the person card, a right click for the actions and a link to send an invitation again;
 * the others see active members and a hint whom to ask. Both use the same person cell and the same
 * Role and Can columns. The tables keep no state of their own: the rows are fixed when a table is
 * built, and actions work through the context handed to them.
 */
const MENU_GAP = 4;

/**
 * Typed by `member` alone, so the columns fit both the full rows and the bare `{ member }` rows of
 * the shorter table.
 */
const ACCESS_COLUMNS: Column<{ member: Member }>[] = [
  {
    title: 'Role',
    cell: ({ member: { role } }) =>
      role === 'owner' || role === 'manager' ? strong(roleLabel(role)) : roleLabel(role),
  },
  { title: 'Can', wrap: true, cell: ({ member }) => muted(canSummary(member.abilities)) },
];

function personCell({ viewerUid }: PeopleContext, member: Member, name: string, second: Content): HTMLElement {
  // The null check comes first because someone who has never signed in has no uid; comparing two
  // nulls would mark that person as "you".
  const isViewer = viewerUid !== null && member.person.uid === viewerUid;
  const nameLine = row({ class: 'pp-name' }, truncated(name), isViewer && chip('you'));
  return row({ gap: 3, class: 'pp-person' }, personAvatar(member), stack({ gap: 0 }, nameLine, muted(second)));
}

/**
 * Invites the same person once more with the `invite` operation. Success and refusal are both told
 * in a toast.
 */
async function sendAgain({ companyUid }: PeopleContext, { member, invitation }: PersonRow): Promise<void> {
  // An empty address in the invitation also gives way to the member's first one; with neither
  // there is nobody to write to, and nothing is sent.
  const email = invitation?.email || member.person.emails[0]?.email;
  if (!email) return;
  // What the invitation says comes before what the member's record says, so the second email
  // offers the same role and title as the first.
  const invited = { email, role: invitation?.role ?? member.role, title: invitation?.title ?? member.title };
  const answer = await peopleCall('invite', companyUid, invited);
  if (answer.ok) toast(`Sent again — ${email} gets a new email`);
  else toast(answer.error, { tone: 'error' });
}

function secondLine(context: PeopleContext, person: PersonRow): Content {
  const words = standingWords(person);
  if (person.status !== 'invited') return truncated(words);
  // The words are not truncated here, as they share the line with the link.
  return [words, ' · ', linkButton('send again', () => sendAgain(context, person), { busyLabel: 'sending…' })];
}

function signedInCell({ member, status }: PersonRow): Content {
  if (status === 'invited') return muted('not yet');
  // A member whose devices yield no words gets a dash, so the cell is never blank.
  return deviceWords(member) || muted('—');
}

function lastSeenCell({ member, status }: PersonRow): Content {
  // The clock is read when the cell is built, so "now" stays until the table is built again.
  const words = status === 'invited' ? '—' : lastSeenWords(member, now());
  // Relies on the exact word that `lastSeenWords` returns; another word there would lose the
  // colour here.
  return words === 'now' ? toned('ok', words) : muted(words);
}

/**
 * Offers the actions for one member at the pointer and marks the line for as long as the menu is
 * open.
 */
function openRowMenu(context: PeopleContext, member: Member, line: Element, { clientX, clientY }: MouseEvent): void {
  const entries = [
    { label: 'Open person card', onSelect: () => openPersonCard(context, member) },
    { label: 'Change role', hint: `${roleLabel(member.role)} ›`, onSelect: () => openChangeRole(context, member) },
    { label: 'Switches…', onSelect: () => openSwitches(context, member) },
    { label: 'Move to…', onSelect: () => openMove(context, member) },
    'separator' as const,
    { label: suspendLabel(member), onSelect: () => toggleSuspended(context, member) },
    { label: `Remove from ${context.company}`, danger: true, onSelect: () => removeMember(context, member) },
  ];
  // The pointer's position within the window, with a small gap so that the menu opens just beneath
  // it.
  openMenu({ x: clientX, y: clientY + MENU_GAP }, entries, {
    label: `Actions for ${member.person.name || 'this person'}`,
    attributes: { class: 'pp-menu' },
    onClose: () => line.removeAttribute('aria-current'),
  });
  // Set after `openMenu`, so that an `onClose` running during that call cannot take the new mark
  // away.
  line.setAttribute('aria-current', 'true');
}

export function managersTable(context: PeopleContext, list: PeopleList): HTMLElement {
  // Kept in a variable because the right-click handlers below find their member by its position in
  // these same rows.
  const rows = managersRows(list);
  const people = table<PersonRow>({
    label: `People in ${context.company}`,
    columns: [
      {
        title: 'Person',
        cell: (person) => personCell(context, person.member, displayName(person.member), secondLine(context, person)),
      },
      ...ACCESS_COLUMNS,
      { title: 'Signed in on', wrap: true, cell: signedInCell },
      { title: 'Last seen', cell: lastSeenCell },
    ],
    rows,
    onOpen: ({ member }) => openPersonCard(context, member),
    rowAttributes: ({ member, status }) => ({ title: `Open ${displayName(member)}`, 'data-status': status }),
    empty: 'Nobody here yet — invite someone.',
  });
  // Relies on one line per row in the given order: the third line belongs to `rows[2]`. The line
  // that may stand in for an empty table has no member and gets no menu.
  people.querySelectorAll<HTMLElement>('tbody > tr').forEach((line, index) => {
    const member = rows[index]?.member;
    if (!member) return;
    line.addEventListener('contextmenu', (event) => {
      // Keeps the browser's own menu from opening over this one.
      event.preventDefault();
      openRowMenu(context, member, line, event);
    });
  });
  const hint = `Click a person to change their role or what they can do. Every change is written down for ${context.company}.`;
  return stack({}, card({ flush: true, class: 'pp-list' }, people), muted(hint));
}

/**
 * The table for reading only: no click, no menu, and neither invited nor suspended people.
 */
export function membersTable(context: PeopleContext, list: PeopleList): HTMLElement {
  const cell = ({ member }: { member: Member }) => {
    // The second line is the member's title, or the role when the title is null or undefined.
    // Email addresses are not shown here, unlike in the managers' table.
    const title = truncated(member.title ?? roleLabel(member.role));
    return personCell(context, member, member.person.name || 'Unnamed person', title);
  };
  const people = table({
    label: `People in ${context.company}`,
    columns: [{ title: 'Person', cell }, ...ACCESS_COLUMNS],
    rows: activeMembers(list).map((member) => ({ member })),
    empty: 'Nobody is listed here yet.',
  });
  const hint = muted(whomToAsk(list, context.company), linkButton('What each role can see', openRoleGuide));
  return stack({}, card({ flush: true, class: 'pp-list' }, people), el('p', {}, hint));
}
