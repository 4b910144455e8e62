/** The People tab: who works in a company and what they can do. */
import { UserPlus, Users } from 'lucide';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { fill } from '#pages/kit/el';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { SERVICE_NAME } from '#shared/addresses';
import { companyUidOf } from '#shared/managed-client';
import { openInvite } from '../actions/invite';
import { type PeopleContext, peopleCall } from '../context';
import { renderPeopleDepartments } from '../departments/screen';
import { type PeopleList, peopleListOf } from '../members';
import { managersTable, membersTable } from './tables';

/**
 * Mounts the People tab: finds the company, chooses between the departments view and the list, and
 * for the list builds the context that its dialogs share. Each round of bridge calls is followed
 * by an abort check, since the tab may have been left meanwhile. From then on `reload` drives
 * everything: it reads the list, renews the viewer's abilities, and repaints the header and then
 * the table.
 */
const SUBTITLE = `Who works here and what they can do. The same list Tolvik sees on ${SERVICE_NAME}.`;
const NOT_ON_NETWORK = `This company is not on ${SERVICE_NAME} yet, so it has no people to show. Sign in to Tolvik and open the company from your list to see who works there.`;

/** The seats are asked, since the shell's copy may not have arrived when the window opens on this tab. */
async function hasDepartments({ mcId, entityType }: MountContext): Promise<boolean> {
  // Only vessels are asked about. A failed call or an unknown company counts as no, which leads to
  // the plain list.
  return entityType === 'vessel' && (await orNull(bridge.seatsState()))?.companies[mcId]?.budgetV2 === true;
}

export async function mountPeople(surface: Surface, mount: MountContext): Promise<void> {
  const { mcId, label, params, signal } = mount;
  surface.setTitle('People');
  const [roster, withDepartments] = await Promise.all([orNull(bridge.listManagedClients()), hasDepartments(mount)]);
  if (signal.aborted) return;
  const client = roster?.find(({ id }) => id === mcId);
  const companyUid = companyUidOf(client);
  if (!companyUid) return fill(surface.root, emptyState({ icon: Users, text: NOT_ON_NETWORK }));
  // The `view` parameter is what lets the departments view's own link reach the list; without it
  // the link would lead back to the departments.
  if (withDepartments && params.view !== 'list') {
    const openList = () => navigate({ mcId, module: 'people', params: { view: 'list' } });
    return renderPeopleDepartments(surface, { mcId, label, signal, openList });
  }

  // Neither answer is required: without a session nobody is marked as the viewer, and without
  // access the abilities start empty.
  const [session, access] = await Promise.all([orNull(bridge.sessionStatus()), orNull(bridge.accountAccessList())]);
  if (signal.aborted) return;
  // With no grant for this company, its name comes from the roster or the mount, and every grant
  // counts as elsewhere.
  const here = access?.find((grant) => grant.companyUid === companyUid);
  const context: PeopleContext = {
    mcId,
    companyUid,
    company: here?.companyName || client?.label || label,
    viewerUid: session?.person?.uid ?? null,
    abilities: here?.abilities ?? [],
    elsewhere: access?.filter((grant) => grant !== here) ?? [],
    reload,
  };
  // Numbers the reads, so that a slow older answer cannot replace a newer one.
  let newest = 0;
  let shown: PeopleList | null = null;
  // The latest read, already settled at the start so that `invite` can always await it.
  let reading = Promise.resolve();

  /** What the person has just switched on for themselves counts once the list has been read again. */
  async function invite(): Promise<void> {
    // `shown` is looked at after the wait, because the read replaces it. If that read failed it is
    // null and no dialog opens.
    await reading;
    if (shown?.canAdmin && !signal.aborted) openInvite(context, shown.members);
  }

  function paintHeader(list: PeopleList | null): void {
    // Set together with the buttons, so that `invite` judges by the same list that decided whether
    // its button is there.
    shown = list;
    surface.setTitle('People', null, SUBTITLE);
    fill(
      surface.actions,
      withDepartments && button('Departments and abilities', { onClick: () => navigate({ mcId, module: 'people' }) }),
      list?.canAdmin && button('Invite someone', { kind: 'primary', icon: UserPlus, onClick: invite }),
    );
  }

  function reload(): Promise<void> {
    // Stored before anything is awaited, so an invitation opened right after a reload waits for
    // that very read.
    reading = read();
    return reading;
  }

  async function read(): Promise<void> {
    if (signal.aborted) return;
    const turn = ++newest;
    fill(surface.root, loadingState(`Loading people from ${SERVICE_NAME}…`));
    const answer = await peopleCall('list', companyUid);
    if (signal.aborted || turn !== newest) return;
    if (!answer.ok) {
      paintHeader(null);
      return fill(surface.root, failedState(answer.error, { onRetry: reload }));
    }
    const list = peopleListOf(answer.data);
    // They may just have switched something on for themselves.
    const me = list.members.find(({ person }) => person.uid === context.viewerUid);
    // Changed on the existing object, because dialogs and rows hold on to `context` itself and
    // would not see a new one.
    if (me) context.abilities = me.abilities;
    paintHeader(list);
    // Which table appears depends on the service's `canAdmin` in this answer, not on the abilities
    // in the context.
    fill(surface.root, (list.canAdmin ? managersTable : membersTable)(context, list));
  }

  await reload();
}
