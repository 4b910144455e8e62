import type { Connection } from '../db';
import { migrateAsk } from './ask';
import { migrateBudgetV2 } from './budget';
import { createCoreTables } from './core-tables';
import { migrateCrew } from './crew';
import { migrateDocumentIdentity } from './documents';
import { migrateKeptStates } from './kept-states';
import { migrateLaterColumns } from './later-columns';
import { migrateQzids } from './program-ids';
import { migrateProv } from './provisioning';
import { createScanIndexes } from './scan-indexes';
import { migrateSyncLog } from './sync-log';
import { migrateVault } from './vault';
import { migrateVesselTables } from './vessel';

/**
 * Brings a database of any earlier release to the current schema. There is no version number: every step runs at every
 * launch, looks at the database and changes only what is missing. A failing step stops the ones after it.
 *
 * The order matters: the program-id triggers read the content hash that the document identity step adds.
 */
export function migrate(connection: Connection): void {
  createCoreTables(connection);
  migrateLaterColumns(connection);
  migrateVault(connection);
  migrateDocumentIdentity(connection);
  migrateVesselTables(connection);
  migrateQzids(connection);
  migrateCrew(connection);
  migrateSyncLog(connection);
  migrateBudgetV2(connection);
  migrateProv(connection);
  migrateKeptStates(connection);
  migrateAsk(connection);
  createScanIndexes(connection);
}
