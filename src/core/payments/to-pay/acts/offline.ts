import { SERVICE_NAME } from '#shared/addresses';
import { type Failure, failed } from '../../bills/client/transport';

/** `what` waits until the person is online: "the question goes". */
export function offline(what: string): Failure {
  return { ...failed(`No connection to ${SERVICE_NAME} — ${what} when you are online.`), offline: true };
}
