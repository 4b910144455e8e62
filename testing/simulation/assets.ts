/** One asset that everybody edits: another field each, the same one, or in a form that has been open for a while. */
import type { Sandbox } from '#sandbox/sandbox';
import type { JsonRecord } from '#shared/values';
import { AURELIA } from '#testing/sync-log';
import { change } from './change';
import type { Mac } from './mac';
import type { Action, Office } from './office';
import { nth } from './random';

/**
 * Fixed, so that addAsset and assetOn mean the same record on every device.
 */
const OBJECT_ID = '7a5e7000-0000-4000-8000-000000000001';
/**
 * The keys double as the list of fields that save picks from.
 */
export const ASSET_AS_DELIVERED = { name: 'Tender', notes: 'as delivered', identifier: 'HIN-1' };

/**
 * Goes straight into the network's log, so a device has the asset only once it has synced. Until
 * then assetOn throws.
 */
export function addAsset({ network }: Sandbox): void {
  const state = { record_id: OBJECT_ID, kind: 'asset', parent_id: null, body: ASSET_AS_DELIVERED };
  network.log.write(AURELIA, { type: 'rec.asset', object: `qz:rec:${OBJECT_ID}`, state });
}

async function assetOn({ bridge, mcId }: Mac): Promise<JsonRecord> {
  const asset = (await bridge.recordsList(mcId, 'asset')).find(({ recordId }) => recordId === OBJECT_ID);
  if (!asset) throw new Error('The asset is not there.');
  return asset.body;
}

/**
 * Sends the whole form with one field replaced, together with the form as opened, so the two
 * differ in just that field. The opened value also goes to change, as what the person saw before
 * writing.
 */
function save(office: Office, mac: Mac, opened: JsonRecord, pick: number, value: string): Promise<string> {
  const field = nth(Object.keys(ASSET_AS_DELIVERED), pick) ?? '';
  const input = { recordId: OBJECT_ID, body: { ...opened, [field]: value }, opened };
  const call = () => mac.bridge.recordsSave(mac.mcId, 'asset', input);
  return change(office, mac, `asset ${field}`, value, call, String(opened[field]));
}

export const changeAsset: Action = async (office, mac, { number, picks }) => {
  // A direct edit discards this device's open form, so the next useForm opens a fresh one.
  office.forms.delete(mac.name);
  return save(office, mac, await assetOn(mac), picks[0], `as of step ${number}`);
};

/** Whoever saves has seen only what the form was opened with. */
export const useForm: Action = async (office, mac, { number, picks }) => {
  // Takes two turns: the first opens the form and the next one saves it. Steps in between may
  // change the asset, which makes the saved form stale.
  const opened = office.forms.get(mac.name);
  if (opened) {
    office.forms.delete(mac.name);
    return save(office, mac, opened, picks[0], `as of step ${number}`);
  }
  office.forms.set(mac.name, await assetOn(mac));
  return 'opened';
};
