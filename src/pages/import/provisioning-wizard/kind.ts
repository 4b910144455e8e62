/** The wizard as a card of the Import module. */

import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { idOf } from '#shared/values';
import { mountProvImport } from './page';
import { PROV_IMPORT } from './words';

export const provImportKind = {
  id: 'provisioning',
  ...PROV_IMPORT,
  /** For the company that the route names, else the one that is open, else the first that has provisioning. */
  open(surface: Surface, { mcId, label, params }: MountContext): undefined {
    const named = idOf(Number(params.mc));
    const opening = named > 0 ? { mcId: named } : { mcId: mcId > 0 ? mcId : null, label };
    void mountProvImport(surface, { ...opening, what: params.what });
  },
};
