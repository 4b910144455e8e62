/** The maker's network service. */

import type { StandInContext } from '#sandbox/frame/stand-in';
import { aiPassRoutes } from '#sandbox/model/federation';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { accessEventRoutes } from './access-events';
import { aisRoutes } from './ais';
import { annotationRoutes } from './annotations';
import { badgeRoutes } from './badges';
import { bankAccessRoutes } from './banks/access';
import { bankHolderRoutes } from './banks/holders';
import { bankLeaseRoutes } from './banks/leases';
import { bankLoginRoutes } from './banks/logins';
import { billRoutes } from './bills/routes';
import { budgetPilot } from './budget/pilot';
import { budgetRoutes } from './budget/routes';
import { budgetRuleRoutes } from './budget/rules';
import { budgetReportRoutes } from './budget-reports/routes';
import { cashBookRoutes } from './cash-book/routes';
import { cashForecastRoutes } from './cash-forecast/routes';
import { companyCardRoutes } from './company-card/routes';
import { companyKinds } from './company-kinds';
import { paymentKeyRoutes } from './confirmations';
import { counterpartyRoutes } from './counterparties';
import { crewPhone } from './crew-phone';
import { encryptedStoreRoutes } from './encrypted-store';
import { fleetRoutes } from './fleet/routes';
import { hostedFileRoutes } from './hosted-files';
import { importedReceiptRoutes } from './imported-receipts';
import { invoicingRoutes } from './invoicing/routes';
import { issuedInvoiceRoutes } from './issued-invoices';
import { encKeyRoutes } from './keys/enc-keys';
import { keyRegistrationRoutes } from './keys/key-registration';
import { setupKeyRoutes } from './keys/setup-keys';
import { statementCertRoutes } from './keys/statement-certs';
import { ledgerRoutes } from './ledger/routes';
import { syncLogRoutes } from './log/routes';
import { maintenanceRoutes } from './maintenance/routes';
import { Network } from './network';
import { ownerEdition } from './owner-edition';
import { passkeyRoutes } from './passkeys/routes';
import { payDirectoryRoutes } from './pay-directory';
import { payreqRoutes } from './payreqs/routes';
import { accountRoutes } from './people/account';
import { memberRoutes } from './people/members';
import { personalRoutes } from './personal';
import { phoneReceiptRoutes } from './phone-receipts';
import { probeRoutes } from './probe';
import { provisioningRoutes } from './provisioning/routes';
import { recordRoutes } from './records';
import { relayPassRoutes } from './relay-passes';
import { deviceGroupRoutes } from './sign-in/device-groups';
import { handoffRoutes } from './sign-in/handoffs';
import { sessionRoutes } from './sign-in/session';
import { signInRoutes } from './sign-in/sign-in';
import { signUpRoutes } from './sign-in/sign-up';
import { vaultRoutes } from './vault/routes';
import { verificationRoutes } from './verifications/routes';
import { waitingRoutes } from './waiting/routes';

/** Every family of routes, one line each. What a family answers is its handle, under that name on `sandbox.network`. */
function addFamilies(network: Network) {
  // The order of these lines follows from what each family takes: a handle must exist before it is
  // passed on, so the vault comes after the hosted files, and the bills after vault, badges and
  // pilot. Each shared handle is made once and kept in a constant, because a second call would
  // build a second family with its own state.
  const hostedFiles = hostedFileRoutes(network);
  const vault = vaultRoutes(network, hostedFiles);
  const badges = badgeRoutes(network);
  // One pilot serves the bills, the budget families, maintenance, waiting, the forecast,
  // invoicing, provisioning and the fleet, so whatever it holds is the same for them all.
  const pilot = budgetPilot(network);
  const bills = billRoutes(network, vault, badges, pilot);
  const records = recordRoutes(network);
  const encryptedStore = encryptedStoreRoutes(network);
  const kinds = companyKinds(network);
  // The cards are built on the company kinds and are themselves passed to the verifications
  // further down.
  const cards = companyCardRoutes(network, kinds);
  const syncLog = syncLogRoutes(network);
  // `requirePilot` and `setRules` are handed over as bare functions, so neither can count on being
  // called as a method of its object.
  budgetRuleRoutes(network, pilot.requirePilot, syncLog.setRules);
  const budget = budgetRoutes(network, pilot);
  // This needs vault, bills, pilot and budget, so it cannot move above the budget line. Waiting,
  // invoicing and provisioning get an object of the same shape; the objects differ, but the
  // handles in them are the same.
  maintenanceRoutes({ network, vault, bills, pilot, budget });
  waitingRoutes({ network, vault, bills, pilot, budget }, badges);
  const payreqs = payreqRoutes(network, vault, bills);
  const issuedInvoices = issuedInvoiceRoutes(network);
  // The forecast reads the budget handle under the name `budgets`, and takes the pilot apart from
  // the rest.
  const cashForecast = cashForecastRoutes({ budgets: budget, vault, bills, payreqs }, pilot);
  const phoneReceipts = phoneReceiptRoutes(network, vault);
  importedReceiptRoutes(network, phoneReceipts);
  // Used twice: by the budget reports on the next line and by the fleet in the answer below. It
  // has to follow the forecast, which it carries as `cash`.
  const reports = { network, vault, bills, pilot, budget, cash: cashForecast };
  budgetReportRoutes(reports);
  keyRegistrationRoutes(network);
  // The calls inside this literal run from top to bottom, after all the lines above. Its keys are
  // copied onto the network object, so a new key must not repeat a member that the network already
  // has: a family called `devices` or `codes` would replace the one that sign-in uses. Families
  // called above without a key here, such as maintenance, are run for their effect alone.
  return {
    probe: probeRoutes(network),
    hostedFiles,
    vault,
    bills,
    payreqs,
    issuedInvoices,
    invoicing: invoicingRoutes({ office: { network, vault, bills, pilot, budget }, payreqs, issued: issuedInvoices }),
    phoneReceipts,
    signIn: signInRoutes(network),
    signUp: signUpRoutes(network),
    handoffs: handoffRoutes(network),
    passkeys: passkeyRoutes(network),
    paymentKeys: paymentKeyRoutes(network),
    account: accountRoutes(network),
    members: memberRoutes(network),
    crewPhone: crewPhone(network),
    statementCerts: statementCertRoutes(network),
    aiPass: aiPassRoutes(network),
    session: sessionRoutes(network),
    encKeys: encKeyRoutes(network),
    setupKeys: setupKeyRoutes(network),
    deviceGroups: deviceGroupRoutes(network),
    badges,
    companyKinds: kinds,
    cards,
    verifications: verificationRoutes(network, cards),
    accessEvents: accessEventRoutes(network),
    bankLeases: bankLeaseRoutes(network),
    bankHolders: bankHolderRoutes(network),
    counterparties: counterpartyRoutes(network),
    bankLogins: bankLoginRoutes(network),
    bankAccess: bankAccessRoutes(network),
    relayPasses: relayPassRoutes(network),
    syncLog,
    records,
    ais: aisRoutes(network, records),
    encryptedStore,
    owner: ownerEdition(network, { vault, records, blobs: encryptedStore.blobs }),
    ledger: ledgerRoutes(network),
    payDirectory: payDirectoryRoutes(network),
    personal: personalRoutes(network),
    annotations: annotationRoutes(network),
    cashBook: cashBookRoutes(network),
    cashForecast,
    budgetPilot: pilot,
    budget,
    fleet: fleetRoutes(reports),
    provisioning: provisioningRoutes({ network, vault, bills, pilot, budget }, badges),
  };
}

/**
 * Builds a new network for each call. What the families hold in their own closures, such as
 * sign-in attempts and handoffs, therefore starts empty with it.
 */
export function networkStandIn(context: StandInContext) {
  const network = new Network(context);
  // `network.routes` is read before `addFamilies` has run, which works because the families add to
  // that same object instead of replacing it. The handle is the network itself with the families
  // laid over it, so tests reach both through one object.
  return { hosts: [NETWORK_DOMAIN], routes: network.routes, handle: Object.assign(network, addFamilies(network)) };
}
