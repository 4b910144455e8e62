import { archiveStandIn } from './archive';
import { exportFilesStandIn } from './export-files';
import type { StandInContext } from './frame/stand-in';
import { geocoderStandIn } from './geocoder';
import { mapsStandIn } from './maps';
import { modelStandIn } from './model/api';
import { issuerStandIn } from './model/federation';
import { networkStandIn } from './network/service';
import { verificationProviderStandIn } from './network/verifications/provider';
import { portalStandIn } from './portal/portal';
import { relayStandIn } from './relay';
import { revolutStandIn } from './revolut/revolut';
import { updatesStandIn } from './updates';
import { verifierStandIn } from './verifier';
import { viesStandIn } from './vies';
import { wiseStandIn } from './wise/wise';

/** Every stand-in, one line each. Its handle appears on the sandbox under the same name. */
export function createStandIns(context: StandInContext) {
  // Must be made first, because the relay, the verification provider and the verifier are given
  // parts of its handle below.
  const network = networkStandIn(context);
  return {
    network,
    archive: archiveStandIn(context),
    portal: portalStandIn(context),
    revolut: revolutStandIn(context),
    wise: wiseStandIn(context),
    relay: relayStandIn(network.handle.relayPasses.environmentOf),
    model: modelStandIn(context),
    aiIssuer: issuerStandIn(context),
    vies: viesStandIn(context),
    geocoder: geocoderStandIn(),
    maps: mapsStandIn(),
    updates: updatesStandIn(),
    exportFiles: exportFilesStandIn(),
    verificationProvider: verificationProviderStandIn(network.handle.verifications),
    verifier: verifierStandIn(context, network.handle.statementCerts.publicKey),
  };
}
