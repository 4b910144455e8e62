/** The fields that link a supplier to its own company on the network. */
import type { bridge } from '#pages/kit/bridge';
import { field, select, textInput } from '#pages/kit/field';
import { typeInto } from '#pages/kit/redraw/typing';
import { joinPresent } from '#shared/text';
import { lowerOrNull } from '#shared/values';

export type Counterparties = Awaited<ReturnType<typeof bridge.provCounterparties>>;

const PICK = 'Pick from your counterparties';

/** Two ways to say the same: each field follows the other. `uid` answers null while they hold none. */
export function linkFields(counterparties: Counterparties, current: string | null) {
  const choices = counterparties.map(({ uid, name, vat }) => ({
    value: uid.toLowerCase(),
    label: joinPresent([name, 'on Tolvik', vat && `VAT ${vat}`]),
  }));
  const known = (uid: string | null) => choices.find(({ value }) => value === uid)?.value ?? '';
  const typed = textInput({
    value: current ?? '',
    placeholder: 'xxxxxxxx-xxxx-4xxx-xxxx-xxxxxxxxxxxx',
    label: 'Their Tolvik UID',
    mono: true,
    onInput: (value) => {
      picked.value = known(lowerOrNull(value.trim()));
    },
  });
  const picked = select(choices, {
    placeholder: PICK,
    onChange: (uid) => typeInto(typed, uid),
  });
  picked.value = known(current);
  const hint = 'The UID is on their company card in Tolvik. Linking another company replaces this link.';
  return {
    fields: [field(PICK, picked, { wide: true }), field('or paste their Tolvik UID', typed, { hint, wide: true })],
    uid: () => lowerOrNull(typed.value.trim()),
  };
}
