/** The fleet's budgets. They belong to a person, not to one of the companies. */
import { getOrCreate } from '#shared/collections';
import { texts } from '#shared/values';
import { withTag } from '../budget/routes';
import type { Desk } from '../budget-reports/owner-report';
import type { PersonCall } from '../network';
import { refuse } from '../refusals';
import { fleetApprovalsOf } from './approvals';
import { applySet, assumptionsOf, type KeptSet, previewSet, type Sets, saveSet } from './assumptions';
import { fleetCashOf, fleetOf, yachtsOf } from './fleet';

export function fleetRoutes(desk: Desk) {
  const { network } = desk;
  /** Each manager's own, by their uid. */
  const people = network.keep('fleet.assumptions', () => new Map<string, Sets>());
  const answered = network.keep('fleet.answered', () => new Map<string, unknown>());
  // The map is created and kept at first use, so a manager without sets gets an empty list, and a
  // later save goes into that same map.
  const setsOf = ({ person }: PersonCall) => getOrCreate(people, person.uid, () => new Map<string, KeptSet>());

  // Asks for both switches and at least one yacht whose budget the caller may read. All three
  // failures give the same answer.
  function requireFleet(call: PersonCall): void {
    const isOn = network.features.has('budget_v2') && network.features.has('budget_fleet');
    if (!isOn || yachtsOf(desk, call).length === 0) refuse(404, 2911, 'The fleet budget is not switched on.');
  }

  // The check comes first on each request, so turning a switch on or off takes effect without
  // registering the routes again.
  function read(path: string, answer: (call: PersonCall) => unknown): void {
    network.personRoute('GET', `fleet${path}`, (call) => {
      requireFleet(call);
      return withTag(call, answer(call));
    });
  }

  /** A step that comes again under its key is answered as before, and taken once. */
  function step(path: string, take: (call: PersonCall) => unknown): void {
    network.personRoute('POST', `fleet/assumptions${path}`, (call) => {
      requireFleet(call);
      // Without a key a repeat could not be told from a new step, so the request is refused before
      // anything is done.
      const key = call.headers.get('idempotency-key') ?? refuse(422, 2913, 'The step has no key.');
      // Previews are kept like saves and applications, so a fresh preview of a draft that has
      // changed needs a new key.
      return getOrCreate(answered, key, () => take(call));
    });
  }

  // Looks only among the caller's own sets; another manager's set is answered as not found.
  function named(call: PersonCall): KeptSet {
    return setsOf(call).get(call.param('set')) ?? refuse(404, 2913, 'No such assumption set.');
  }

  read('', (call) => fleetOf(desk, call));
  read('/approvals', (call) => fleetApprovalsOf(desk, call));
  read('/cash', (call) => fleetCashOf(desk, call));
  read('/assumptions', (call) => assumptionsOf(desk, call, setsOf(call)));
  // Serves new and existing sets alike: saveSet goes by the id in the body, not by the path.
  step('', (call) => ({ set: saveSet(setsOf(call), call.body) }));
  step('/:set/preview', (call) => ({ companies: previewSet(desk, call, named(call), texts(call.body.companies)) }));
  // The set is looked up before any company, so an unknown one is refused with nothing written.
  step('/:set/apply', (call) => ({ companies: applySet(desk, call, named(call), texts(call.body.companies)) }));

  // This switch is not enough by itself, since requireFleet also asks for budget_v2.
  return {
    /** Turns the switch on for everyone. */
    turnOn: () => void network.features.add('budget_fleet'),
  };
}
