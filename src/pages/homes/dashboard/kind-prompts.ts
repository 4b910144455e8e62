/** Asks what kind of company it is, or whether the kind that was read is right. */
import { personalOn } from '#pages/companies/personal-state';
import { KIND_ICONS } from '#pages/company/kind/icons';
import { openKindSheet } from '#pages/company/kind/sheet';
import { confidenceWords, KIND_SHORT, kindsOffered } from '#pages/company/kind/words';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card, tile } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { muted, strong } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import type { CompanyKind } from '#shared/company-kind';
import type { DashboardView } from './view';

const DESCRIPTIONS: Record<CompanyKind, string> = {
  vessel: 'A yacht or ship and the company that owns it',
  shore: 'A yacht manager, crew agency or service provider',
  holding: 'Owns other companies — shows the group',
  personal: 'One person’s own money — banks, cash, bills, income',
};

function phrase(kind: CompanyKind): string {
  return KIND_SHORT[kind].toLowerCase();
}

type Kinds = ReturnType<typeof kindActs>;

/**
 * The acts that the prompts share. Each ends in `reload`, which reads the profile again, so the
 * prompt changes or goes away by what is stored and not by what was pressed.
 */
function kindActs({ mcId, d: { label } }: DashboardView, reload: () => unknown) {
  async function set(kind: CompanyKind, savedWords: string): Promise<void> {
    try {
      await bridge.accountProfileSet(mcId, { entityType: kind });
    } catch (error) {
      // A failed save returns here: no success words are shown and nothing is reloaded, so the
      // prompt stays for another try.
      return toastError(error, 'Could not set the type');
    }
    toast(savedWords);
    reload();
  }

  // Unlike `set`, this reloads after a failure as well. A failure comes in two ways, as an `error`
  // within the answer or as a rejected call, and both are shown as a toast.
  async function ask(): Promise<void> {
    try {
      const { error } = await bridge.accountProfileSuggest(mcId);
      if (error) toast(error, { tone: 'error' });
    } catch (error) {
      toastError(error, 'The AI did not answer');
    }
    reload();
  }

  return {
    set,
    // `preset` is the kind that the sheet opens with; without one the person starts from the open
    // choice.
    choose: (preset?: CompanyKind) => openKindSheet(mcId, { name: label, preset, onSaved: reload }),
    askButton: () => button('Ask Tolvik’s AI', { busyLabel: 'Reading…', onClick: ask }),
  };
}

/** For a person who may not choose it. */
function whoseChoice({ d: { label, profile } }: DashboardView): HTMLElement {
  const known = profile.entityType
    ? `Looks like a ${phrase(profile.entityType)}`
    : `What kind of company ${label} is has not been chosen yet`;
  const notice = banner({ text: `${known} · its Owners and Managers, or Tolvik, choose it` });
  // The reason for the block is the tooltip of the whole banner, and an empty text where none is
  // given.
  notice.title = profile.changeBlocked ?? '';
  return notice;
}

function guessToConfirm({ d: { profile } }: DashboardView, kind: CompanyKind, kinds: Kinds): HTMLElement {
  const { suggestion } = profile;
  // The suggestion counts only when it names the kind being confirmed. If the profile says `shore`
  // and the suggestion says `holding`, `byAi` is null: the banner then says that the kind was read
  // from the name, and offers to ask the AI.
  const byAi = suggestion?.entityType === kind ? suggestion : null;
  const reading = byAi
    ? `Tolvik’s AI, ${confidenceWords(byAi)} sure: ${byAi.reasons[0] ?? ''}`
    : 'read from the account name, not yet set';
  const notice = banner({
    text: `Looks like a ${phrase(kind)} — confirm · ${reading}`,
    actions: [
      !byAi && kinds.askButton(),
      button('Choose another type', { onClick: () => kinds.choose() }),
      button('Confirm', { kind: 'primary', onClick: () => kinds.set(kind, `Saved as ${phrase(kind)}`) }),
    ],
  });
  // The banner has room for the first reason alone; the tooltip lists them all, one to a line.
  notice.title = byAi?.reasons.join('\n') ?? '';
  return notice;
}

function kindChoice({ d: { label, profile } }: DashboardView, { set, choose, askButton }: Kinds): HTMLElement {
  const choices = kindsOffered(profile.entityType, personalOn()).map((kind) =>
    tile(
      {
        // `personal` goes through the sheet with that kind preset, while the other kinds are
        // stored by this one press.
        onClick: () => (kind === 'personal' ? choose(kind) : set(kind, `${label} is now a ${phrase(kind)} account`)),
      },
      icon(KIND_ICONS[kind], { size: 20 }),
      strong(KIND_SHORT[kind]),
      muted(DESCRIPTIONS[kind]),
    ),
  );
  return card(
    {
      title: `What kind of company is ${label}?`,
      subtitle:
        'The dashboard and the modules follow the type. You can change it later; it is kept with the company and synced.',
    },
    el('div', { class: 'db-kinds' }, choices),
    !profile.suggestion && row({}, muted('Not sure? '), askButton()),
  );
}

/** `reload` follows a change of the kind. */
export function kindPrompts(view: DashboardView, reload: () => unknown): Content {
  const { entityType, source, mayChange } = view.d.profile;
  const isInferred = source === 'inferred';
  // A kind that was set, not inferred, needs no prompt. An inferred one goes on to be confirmed,
  // and a missing one to be chosen.
  if (entityType && !isInferred) return null;
  // Only an explicit false blocks the choice; an undefined `mayChange` lets it through. This comes
  // before the acts are made, so such a person gets a notice without buttons.
  if (mayChange === false) return whoseChoice(view);
  const kinds = kindActs(view, reload);
  if (entityType) return guessToConfirm(view, entityType, kinds);
  // Reached only without a kind. The view-only edition then shows no prompt at all.
  return isViewOnlyEdition() ? null : kindChoice(view, kinds);
}
