/** Where every run begins: one company, its two banks, and three signed-in computers that hold the same data. */
import type { ConnectorInput } from '#core/bank/records';
import { DEMO_COMPANIES, seedPeople } from '#sandbox/demo/people';
import type { Holder } from '#sandbox/portal/holder';
import type { Profile } from '#sandbox/wise/profile';
import type { Token } from '#sandbox/wise/records';
import { MAKER_PORTAL_URL } from '#shared/addresses';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { setUpPaymentKey } from '#testing/addon';
import { startWorld, type World } from '#testing/core';
import { startDevice } from '#testing/device';
import { signInToBank } from '#testing/fixtures/bank';
import { EUR_ACCOUNT, PORTAL_PASSWORD, portalRows } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { connectWise, registerScaKey, WISE_IBAN } from '#testing/fixtures/wise';
import { signIn } from '#testing/password-sign-in';
import { ASSET_AS_DELIVERED, addAsset } from './assets';
import { addBelongings, type Belongings, issuePayslips, PLANNED_MINOR } from './belongings';
import { Mac } from './mac';
import { Model } from './model';
import type { MacName, Step } from './plan';
import { PEOPLE } from './roles';

/** Few, so that the devices often change the same thing. */
const TRANSACTIONS = 4;
const PAPERS = 3;

interface Paper {
  number: string;
  path: string;
}

export interface Office extends World, Belongings {
  macs: Record<MacName, Mac>;
  /** The company at the portal. */
  holder: Holder;
  /** The company at Wise, its token, and the keys that people enter for it. */
  profile: Profile;
  token: Token;
  wiseKeys: ConnectorInput;
  /** The transactions that people write notes on, sort, and link documents to. */
  transferIds: string[];
  /** Invoices that lie on every desk. The first has been added. */
  papers: Paper[];
  model: Model;
  /** The asset as each device's open form shows it. */
  forms: Map<MacName, JsonRecord>;
}

/** Does a step on a device that is running, and answers what came of it. */
export type Action = (office: Office, mac: Mac, step: Step) => Promise<string>;

export const NOTHING_AT_HAND = 'nothing at hand';

function makePapers(): Promise<Paper[]> {
  return Promise.all(
    range(PAPERS).map(async (index) => {
      const number = `INV-${index + 1}`;
      // No payment has such an amount, so nothing is linked by itself.
      return { number, path: await sampleFile({ number, total: 7000 + 900 * index }, `${number}.pdf`) };
    }),
  );
}

async function startMacs(world: World): Promise<Office['macs']> {
  const start = () => startDevice(world, { jobs: true });
  const [A, B, C] = await Promise.all([start(), start(), start()]);
  const devices = { A, B, C };
  async function signedIn(name: MacName): Promise<Mac> {
    const { mcId } = await world.clock.run(signIn(devices[name], world.sandbox, PEOPLE[name]));
    await world.clock.run(setUpPaymentKey(devices[name]));
    // A first look at provisioning asks whether the company has it.
    await world.clock.run(devices[name].bridge.provState(mcId));
    return new Mac(name, devices[name], mcId);
  }
  return { A: await signedIn('A'), B: await signedIn('B'), C: await signedIn('C') };
}

/** A connects Wise, and the others hear of the connection. */
async function openWise({ clock, sandbox }: World, { A, B, C }: Office['macs']) {
  const profile = sandbox.wise.addProfile(DEMO_COMPANIES.aurelia.name);
  profile.addBalance({ currency: 'EUR', value: 1_000_000, iban: WISE_IBAN });
  const { secret, token } = sandbox.wise.addToken([profile]);
  const keys = { apiToken: secret, scaPrivateKeyPem: registerScaKey(token) };
  await connectWise({ bridge: A.bridge, clock }, A.mcId, profile, keys);
  await clock.advance(MINUTE_MS);
  for (const mac of [B, C]) await clock.run(mac.bridge.companiesRefresh());
  return { profile, token, wiseKeys: keys };
}

/** B's person signs in on a further computer, which gets all that came before from the vault and the log. */
export async function joinLate(world: World): Promise<Mac> {
  const device = await startDevice(world, { jobs: true });
  const { mcId } = await world.clock.run(signIn(device, world.sandbox, PEOPLE.B));
  return new Mac('B', device, mcId);
}

export async function openOffice(): Promise<Office> {
  const world = await startWorld();
  seedPeople(world.sandbox, ['aurelia']);
  const holder = world.sandbox.portal.addHolder({
    host: new URL(MAKER_PORTAL_URL).hostname,
    username: 'aurelia',
    password: PORTAL_PASSWORD,
    profile: { companyName: DEMO_COMPANIES.aurelia.name },
    accounts: [EUR_ACCOUNT],
    rows: portalRows(TRANSACTIONS),
  });
  const belongings = addBelongings(world.sandbox);
  addAsset(world.sandbox);
  const [macs, papers] = await Promise.all([startMacs(world), makePapers()]);
  const signedIn = await signInToBank(world, macs.A, macs.A.mcId, holder);
  if (signedIn.status !== 'ok') throw new Error(`The bank was not connected: ${JSON.stringify(signedIn)}`);

  const model = new Model();
  for (const line of belongings.lines) model.acknowledged(`budget ${line}`, { value: String(PLANNED_MINOR), by: 'A' });
  for (const [field, value] of Object.entries(ASSET_AS_DELIVERED)) {
    model.acknowledged(`asset ${field}`, { value, by: 'A' });
  }
  for (const { number, path } of papers.slice(0, 1)) {
    await world.clock.run(macs.A.bridge.invoiceParse(macs.A.mcId, path));
    model.acknowledged(`document ${number}`, { value: 'held', by: 'A' });
  }
  await world.clock.run(issuePayslips(macs.A.bridge, macs.A.mcId));
  const wise = await openWise(world, macs);
  for (const { bridge, mcId } of Object.values(macs)) await world.clock.run(bridge.networkSyncNow(mcId));
  const transferIds = holder.state.rows.map(({ id }) => String(id));
  return { ...world, ...wise, ...belongings, macs, holder, transferIds, papers, model, forms: new Map() };
}
