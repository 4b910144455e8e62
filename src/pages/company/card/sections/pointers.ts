/** The end of the card: a personal account's own settings, or the ways to a company's other screens. */
import { personalSummaryOf } from '#pages/companies/personal-state';
import { avatar } from '#pages/kit/avatar';
import type { Content } from '#pages/kit/el';
import { section, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { isPersonalCard } from '#shared/company/card/paths';
import type { PersonalAccessRow } from '#shared/personal-account';
import { accessLines } from '../../kind/words';
import { personalDangerZone } from '../../personal-account/danger-zone';
import { personalTabsBlock } from '../../personal-account/tabs';
import type { CardContext } from '../context';
import { pointer } from '../lines';

/**
 * An empty list is a real answer, that nobody else has access, and is said as such. Not knowing
 * yet is handled by the caller, which then doesn't call this.
 */
function accessList(rows: readonly PersonalAccessRow[]): HTMLElement {
  if (rows.length === 0) return muted('Nobody else — only you.');
  return list(
    accessLines(rows).map(({ name, role, initials }) =>
      listRow({ start: avatar(name, { letters: initials }), title: name, end: muted(role) }),
    ),
  );
}

export function accessSection(context: CardContext): Content {
  const { view } = context;
  if (!isPersonalCard(view.card)) return null;
  // The list that came with the card wins, and the personal summary fills in when the card has
  // none. An empty list from the card still counts, as `??` passes over null and undefined alone.
  // With neither, the subtitle says that there is no word yet and no list is drawn.
  const rows = view.access ?? personalSummaryOf(view.managedClientId)?.access;
  return section(
    {
      title: 'These people can see this account',
      subtitle: !rows && `${SERVICE_NAME} has not said yet — it is read with the card.`,
    },
    rows && accessList(rows),
    pointer(
      context,
      'Invite someone you trust, or change who sees it → People',
      'people',
      `People are managed on ${SERVICE_NAME} for now`,
    ),
  );
}

/**
 * Takes `view` out of the context at each paint, so the blocks get the current rights and summary.
 * Both are handed `paint` for their changes: they redraw the card from what is already held,
 * without a new read. The summary may still be missing here.
 */
export function accountSection({ mcId, view, paint }: CardContext): Content {
  if (!isPersonalCard(view.card)) return null;
  const summary = personalSummaryOf(view.managedClientId);
  return section(
    { title: 'This account' },
    personalTabsBlock(mcId, summary, view.can.edit, paint),
    personalDangerZone(mcId, summary, { readOnly: !view.can.edit, onChanged: paint }),
  );
}

export function pointers(context: CardContext): Content {
  const { card } = context.view;
  if (isPersonalCard(card)) return null;
  // A vessel's card points to the yacht screen, except when it is drawn inside the company screen.
  const leadsToYacht = card.identity.kind === 'vessel' && !context.isEmbedded;
  return stack(
    { gap: 2 },
    pointer(
      context,
      'Who works here, their roles and checks → People',
      'people',
      'Open People from the company’s tabs',
    ),
    leadsToYacht &&
      pointer(context, 'Her particulars and papers → The yacht', 'company', 'Open The yacht from the company’s tabs'),
  );
}
