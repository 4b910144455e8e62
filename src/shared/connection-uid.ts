/** The network service's id of one bank connection, and the transfer ids that are namespaced by it. */

const CONNECTION_UID = /^bc_[0-9a-f]{24}$/;
const NAMESPACED = /^(bc_[0-9a-f]{24}):(.*)$/s;

export function isConnectionUid(value: unknown): value is `bc_${string}` {
  return typeof value === 'string' && CONNECTION_UID.test(value);
}

/** A transfer id as it travels: bare for the company's primary bank, behind its connection uid for any other. */
export function namespacedId(connectionUid: string | null | undefined, id: string, primary: boolean): string {
  return primary || !isConnectionUid(connectionUid) ? id : `${connectionUid}:${id}`;
}

export function splitNetworkId(networkId: string): { connectionUid: string | null; id: string } {
  const [, connectionUid = null, id = networkId] = NAMESPACED.exec(networkId) ?? [];
  return { connectionUid, id };
}
