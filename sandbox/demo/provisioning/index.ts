/** Provisioning is on for Aurelia, who has used it for a while, and for Boreas, who has yet to begin. */
import type { Sandbox } from '#sandbox/sandbox';
import { DEMO_COMPANIES } from '../people';
import { seedOrderBills } from './bills';
import { seedCharters } from './charters';
import { seedOrders } from './orders';
import { Yacht } from './yacht';

export function seedProvisioning(sandbox: Sandbox): string[] {
  sandbox.network.provisioning.turnOn(DEMO_COMPANIES.aurelia.uid, DEMO_COMPANIES.boreas.uid);
  const yacht = new Yacht(sandbox);
  yacht.stockUp();
  seedCharters(yacht);
  seedOrders(yacht);
  seedOrderBills(yacht);
  return [];
}
