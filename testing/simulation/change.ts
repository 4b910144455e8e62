import { factsOf } from './facts';
import type { Mac } from './mac';
import type { Office } from './office';

/**
 * Gives a fact a new value, in sight of the one that the device shows unless another is named. The call needs no network, so
 * only a device's death may fail it.
 */
export async function change(
  { model }: Office,
  mac: Mac,
  name: string,
  value: string | null,
  call: () => Promise<unknown>,
  shown = factsOf(mac).get(name),
): Promise<string> {
  try {
    await call();
  } catch (error) {
    if (!mac.isUp) model.inDoubt(name, { value, by: mac.name });
    throw error;
  }
  model.acknowledged(name, { value, by: mac.name }, shown);
  return `${name}: ${shown ?? 'none'} → ${value ?? 'none'}`;
}
