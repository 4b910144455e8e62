/** Whether a company is on the service's pilot list for provisioning. One that was never asked about is not. */
import { pilotList } from '#core/budget/network/pilot-list';

export const {
  answerOf: provPilot,
  isStale: provPilotStale,
  remember: rememberProvPilot,
  ask: askingProvPilot,
} = pilotList({ setting: 'prov:pilot', tag: '[prov]', feature: 'provisioning' });
