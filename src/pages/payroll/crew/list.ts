import { Users } from 'lucide';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { type Action, button } from '#pages/kit/button';
import { tile } from '#pages/kit/card';
import { chip, wordsChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { grid, row, spacer } from '#pages/kit/layout';
import { emptyState, failedState, loadInto, loadingState } from '#pages/kit/states';
import { truncated } from '#pages/kit/text';
import type { CrewOverview, CrewProfile } from '#shared/crew';
import { localDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { tabHead, withDetail } from '../panel/parts';
import { certSummary, varnholtChip } from './words';

interface ListOptions {
  signal: AbortSignal;
  onOpen(key: string): void;
  onAdd?: Action;
}

function crewCard(profile: CrewProfile, { onOpen }: ListOptions): HTMLElement {
  const { key, role, nationality, certificates } = profile;
  const name = profile.name || '—';
  const isInactive = profile.status === 'inactive';
  const element = tile(
    { onClick: () => onOpen(key) },
    row(
      { gap: 3 },
      avatar(name, { size: 36 }),
      withDetail(
        el('span', { class: 'pr-name' }, truncated(name)),
        truncated(joinPresent([role, nationality]) || 'Role not on file'),
      ),
      spacer(),
      isInactive ? chip('Inactive') : wordsChip(varnholtChip(profile)),
    ),
    row({ gap: 1, wrap: true }, certSummary(certificates, localDay()).map(wordsChip)),
  );
  element.classList.add('pr-crew-card');
  element.classList.toggle('pr-dim', isInactive);
  element.setAttribute('aria-label', `Open ${name}’s profile`);
  return element;
}

function crewList({ access, profiles, note }: CrewOverview, options: ListOptions): Content {
  const lede = access.pay
    ? 'One profile per person: who they are, their identity check, certificates, contract and payslips. Once they are on Mossbinder, they see their own on their phone.'
    : 'The crew and their certificates. Pay is for payroll roles.';
  const add = access.run && options.onAdd && button('Add a person', { kind: 'primary', onClick: options.onAdd });
  const head = tabHead(joinPresent([lede, note], ' '), add);
  if (profiles.length > 0) return [head, grid({ min: 340 }, ...profiles.map((profile) => crewCard(profile, options)))];
  const text = access.run
    ? 'Confirming a contract adds the person; add one here for someone without a contract yet.'
    : 'Whoever runs the company’s payroll adds them.';
  return [head, emptyState({ icon: Users, title: 'No crew yet', text })];
}

/** One card for each person, with their standing on the phone app and the state of their certificates. */
export function crewListInto(host: HTMLElement, mcId: number, options: ListOptions): void {
  loadInto(host, {
    signal: options.signal,
    loading: loadingState('Reading the crew…'),
    read: () => bridge.crewOverview(mcId),
    draw: (overview) => crewList(overview, options),
    failed: (error, onRetry) => failedState(error, { title: 'This build has no crew profiles.', onRetry }),
  });
}
