import { bridge } from '#pages/kit/bridge';
import { setButtonLabel } from '#pages/kit/button';
import type { ProvContext } from './context';

/** Names what there is to reorder on the control that suggests it. Until that is known, the control keeps its label. */
export function nameSuggestions({ mcId, dept }: ProvContext, control: HTMLButtonElement): HTMLButtonElement {
  bridge.provSuggest(mcId, { dept }).then(
    ({ suggestions, words }) => suggestions.length > 0 && setButtonLabel(control, words),
    () => null,
  );
  return control;
}
