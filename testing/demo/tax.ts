import { TRADERS } from '#sandbox/demo/books/traders';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { BUYERS } from '#sandbox/model/samples/parties';
import type { Visit } from './visit';

/** Aurelia has its home country, its accountant and a confirmed VAT profile. Boreas is left for the journeys to set up. */
export async function setUpTax({ bridge, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  const { name: contact, email } = DEMO_PEOPLE.accountant;
  await bridge.taxesSetHomeCountry(mcId, 'MT');
  await bridge.taxesAccountantSet(mcId, { firm: TRADERS.auditor.name, contact, email, country: 'MT' });
  await bridge.vatProfileSave(mcId, {
    establishment: 'MT',
    taxable: true,
    activity: 'commercial_charter',
    deduction: 'full',
    vesselQualifiesArt148: false,
    registrations: [
      { country: 'MT', vatNumber: BUYERS.aurelia.vatId, kind: 'established', filing: 'quarterly', primary: true },
    ],
  });
}
