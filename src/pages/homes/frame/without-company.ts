/** The home of somebody who has no company to open: every card would be empty, and no button would lead anywhere. */
import { Building2 } from 'lucide';
import { getStatus } from '#pages/account/identity';
import { mainEmail, signedInPerson } from '#pages/account/identity/words';
import { allAccess } from '#pages/companies/access';
import { labelOf } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { emptyState } from '#pages/kit/states';
import { OPEN_ACCOUNT_URL } from '#shared/addresses';
import { localDay } from '#shared/days';
import { joinPresent, joinWords } from '#shared/text';
import { longWeekdayText } from '#shared/written-days';
import { homeButton, homeHeader } from './header';

interface Alone {
  /** The app's name. */
  app: string;
  person: string | null;
  at: number;
  /** Offers to add a company that is on no network yet. */
  onAdd?: () => unknown;
}

/**
 * The title and the text change together on `left`: with names in it they speak of removed access,
 * without it they say that there are no companies yet.
 */
export function withoutCompany({ app, person, at, onAdd }: Alone): HTMLElement {
  // The address tells managers whom to invite. Without one the sentence falls back to "you".
  const email = mainEmail(signedInPerson(getStatus()));
  // A frozen access counts only while its company still has a label, because the text below sends
  // the reader to that copy in the list.
  const copies = allAccess().filter(({ state, managedClientId }) => state === 'frozen' && labelOf(managedClientId));
  // An access without a company name adds an empty list, which `flatMap` drops, so no blank name
  // gets into the sentence.
  const left = joinWords(copies.flatMap(({ companyName }) => companyName || []));
  // This button is offered in either case. The one for adding a company joins it only when the
  // caller passes `onAdd`.
  const open = homeButton('Open a company account', {
    kind: 'pri',
    onClick: () => bridge.openExternal(OPEN_ACCOUNT_URL),
  });
  return el(
    'div',
    { class: 'rh-page' },
    homeHeader({
      eyebrow: joinPresent([app, person]),
      title: 'All companies',
      lead: longWeekdayText(localDay(at)),
    }),
    emptyState({
      icon: Building2,
      title: left ? `Your access to ${left} was removed` : 'No companies yet',
      text: `${left ? 'What was here stays as a read-only copy, in the list at the left. ' : ''}A company appears here by itself once one of its managers invites ${email || 'you'} — or open a company account of your own.`,
      actions: onAdd ? [open, homeButton('Add a company', { onClick: onAdd })] : open,
    }),
  );
}
