/** Plays the phone of a crew member who signs in, or sends the payroll office a certificate. */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '#shared/values';
import type { Network } from './network';

export function crewPhone(network: Network) {
  /** It waits to be confirmed. Answers its record's id. */
  function sendCertificate(companyUid: string, sender: { uid: string }, fields: JsonRecord): string {
    const record_id = randomUUID();
    const body = { ...fields, person_uid: sender.uid, status: 'pending', added_by: 'crew' };
    network.log.write(companyUid, {
      type: 'rec.crew_certificate',
      object: `qz:rec:${record_id}`,
      state: { record_id, kind: 'crew_certificate', body },
      personUid: sender.uid,
    });
    return record_id;
  }

  function signIn(email: string): void {
    const person = network.directory.findPersonByEmail(email);
    if (!person) throw new Error(`Nobody was invited as ${email}.`);
    network.devices.signIn(person, { installationId: randomUUID(), publicKey: '', label: 'Phone', app: 'varnholt' });
  }

  return { sendCertificate, signIn };
}
