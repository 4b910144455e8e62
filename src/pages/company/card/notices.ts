/** What asks for a decision, or explains a limit, under the card's header. */
import { orNull } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { isPersonalCard, labelsOf } from '#shared/company/card/paths';
import type { CardConflict, CardRefusal } from '#shared/company/card/records';
import type { CardContext } from './context';
import { conflictWords, valueWords } from './words';

/**
 * The refusal comes first, then the conflicts, then the reason for being read-only. A reason in
 * `editWhy` goes before the general sentence.
 */
export function banners(context: CardContext): Content {
  const { refusal, conflicts, can, card } = context.view;
  const readOnly = isPersonalCard(card)
    ? 'You can read this card; its owner, and the people they let manage it, change it.'
    : 'You can read the company card; its Owners and Managers change it.';
  return [
    refusal && refusalBanner(context, refusal),
    ...conflicts.map((conflict) => conflictBanner(context, conflict)),
    !can.edit && banner({ text: can.editWhy || readOnly }),
  ];
}

function refusalBanner(context: CardContext, { paths, words }: CardRefusal): HTMLElement {
  const dismiss = () => {
    // The answer is not awaited: the next line takes the refusal out of the current view, so the
    // banner goes at once.
    void orNull(bridge.companyCardDismiss(context.mcId));
    context.show({ ...context.view, refusal: null });
  };
  // At most three labels are named. The same joined text builds the opening that is cut from the
  // words below: for labels A, B, C and D that is 'Not saved — A, B, C: '. Words without that
  // opening stay whole.
  const labels = labelsOf(paths, context.view.card).slice(0, 3).join(', ');
  // The words also stand alone under a field, and so may begin with what is said here already.
  const why = words.replace(`Not saved — ${labels}: `, '');
  return banner({ tone: 'bad', text: `Not saved: ${labels}. ${why}`, actions: linkButton('OK', dismiss) });
}

/**
 * Someone who cannot edit sees both values but gets no links to choose between them.
 */
function conflictBanner(context: CardContext, conflict: CardConflict): HTMLElement {
  const { path, mine, theirs } = conflict;
  const { mcId, show } = context;
  // A rejected call never reaches `show`, so the conflict stays on the screen. Keeping the card's
  // value instead falls back to the current view when the answer is null.
  const keepMine = async () => show(await bridge.companyCardResolve(mcId, path, 'mine'));
  const keepTheirs = async () => show((await orNull(bridge.companyCardResolve(mcId, path, 'theirs'))) ?? context.view);
  return banner({
    tone: 'warn',
    title: conflictWords(conflict),
    text: [el('div', {}, `Yours: ${valueWords(mine)}`), el('div', {}, `On the card: ${valueWords(theirs)}`)],
    actions:
      context.view.can.edit &&
      row({ gap: 4 }, linkButton('Keep mine', keepMine), linkButton('Keep the card’s', keepTheirs)),
  });
}
