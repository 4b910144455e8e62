/** Says that the company on screen is a read-only copy, or that an administrator is passing through. */
import { Lock, ShieldCheck } from 'lucide';
import type { AccessRecord } from '#core/identity/access';
import { effectiveAbilities } from '#pages/companies/access';
import { bankRecordsOf, labelOf, refreshRoster } from '#pages/companies/roster';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { dayWord } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { strong } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { removalMessage } from '#pages/sync/unsent';

/**
 * Frozen is tested before the pass, so a frozen grant that came via godmode still gets the frozen
 * banner. Null tells placeBanner to show nothing. An empty company name falls through like a null
 * one, to the roster label and then to plain words.
 */
export function stateBanner(company: number | null, grant: AccessRecord | null): HTMLElement | null {
  if (company === null || !grant) return null;
  const name = grant.companyName || labelOf(company) || 'this company';
  if (grant.state === 'frozen') return marked('frozen', frozenBanner(company, name, grant.frozenAt));
  return grant.via === 'godmode' ? marked('god', passBanner(name, grant)) : null;
}

/**
 * Takes the old banner out before the new one goes in, so null simply clears it. Only direct
 * children of `host` are searched: `before` must be one of them, or the next call will not find
 * what this one placed.
 */
export function placeBanner(host: HTMLElement, before: HTMLElement, next: HTMLElement | null): void {
  host.querySelector(':scope > .tc-state-banner')?.remove();
  if (next) before.before(next);
}

/**
 * Adds the class by which placeBanner finds a banner again. `state` is added as a single class
 * name, so an empty string or one with a space would throw.
 */
export function marked(state: string, element: HTMLElement): HTMLElement {
  element.classList.add('tc-state-banner', state);
  return element;
}

function frozenBanner(company: number, name: string, frozenAt: string | null): HTMLElement {
  const when = frozenAt ? ` on ${dayWord(frozenAt)}` : '';
  return banner({
    tone: 'warn',
    icon: Lock,
    title: `Your access to ${name} was removed on the network service${when} — this is a read-only copy; bank sign-in removed from this Mac`,
    text: `Nothing here syncs, and nothing can be changed. If a manager gives you access again, ${name} comes back to life at the next sync — its data is still on the network service.`,
    actions: button('Remove it now', { onClick: () => removeCopy(company, name) }),
  });
}

function passBanner(name: string, grant: AccessRecord): HTMLElement {
  const text = effectiveAbilities(grant).includes('bank.hold')
    ? [
        strong('Tolvik admin · full access'),
        ` — everything you open or do in ${name} is written to its access register as “Tolvik admin”.`,
      ]
    : [
        strong('Tolvik admin · view only'),
        ` — opening ${name} is written to its access register as “Tolvik support”. Acting follows your own role here.`,
      ];
  return banner({ tone: 'busy', icon: ShieldCheck, text });
}

const REMOVAL_WORDS =
  'The read-only copy is deleted from this Mac. Its data stays on the network service and comes back if a manager gives you access again.';

async function removeCopy(company: number, name: string): Promise<void> {
  // Read once, before the sheet opens, so that the message and the deletions cover the same bank
  // records.
  const ids = bankRecordsOf(company);
  const confirmed = await confirmSheet({
    title: `Remove ${name} from this Mac?`,
    message: await removalMessage(REMOVAL_WORDS, ({ managedClientId }) => ids.includes(managedClientId)),
    confirmLabel: 'Remove',
    danger: true,
  });
  if (!confirmed) return;
  const failures: unknown[] = [];
  // One record after another, with each failure caught so that the rest are still tried. If the
  // second of three is refused, the first and third are gone, its error is shown instead of the
  // success words, and the roster is read again all the same.
  for (const id of ids) await bridge.deleteManagedClient(id).catch((error) => failures.push(error));
  if (failures.length > 0) toastError(failures[0]);
  else toast(`${name} removed from this Mac`);
  // The window goes home once the company has left the list.
  await refreshRoster();
}
