/** Whom the service asks when somebody has a question about a bill. */
import type { Network } from '../network';
import type { Bill } from './bills';
import type { Viewer } from './views';

interface Asked {
  kind: 'supplier' | 'submitter' | 'approver';
  person?: string;
  name: string;
  company?: { uid: string; name: string };
  channel: string;
}

/** The supplier's own company, else whoever added the bill, else somebody who approves. */
export function askToOf(
  { directory }: Network,
  { companyUid, body, createdBy }: Bill,
  { person }: Viewer,
): Asked | null {
  const supplier = directory.companies.get(body.mirror?.issuer_uid ?? body.payee.tolvik_uid ?? '');
  if (supplier) {
    const { uid, name } = supplier;
    return { kind: 'supplier', name, company: { uid, name }, channel: 'tolvik' };
  }
  if (createdBy && createdBy.uid !== person.uid) {
    return { kind: 'submitter', person: createdBy.uid, name: createdBy.name, channel: 'app' };
  }
  const approver = directory
    .membersOf(companyUid)
    .find(({ personUid, abilities }) => personUid !== person.uid && abilities.includes('payments.approve'));
  if (!approver) return null;
  return {
    kind: 'approver',
    person: approver.personUid,
    name: directory.person(approver.personUid).name,
    channel: 'app',
  };
}
