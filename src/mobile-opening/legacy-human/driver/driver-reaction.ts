/** Looking around when tapped. */
import { AT_EASE, isUserCommand } from "../director/director-state.ts";
import { dispatch } from "./driver-dispatch.ts";
import { type Driver, isSourceCurrent, phaseOf } from "./driver-state.ts";

function holds(guard?: () => unknown): boolean {
  try {
    return guard === undefined || guard() !== false;
  } catch {
    return false;
  }
}

function canReact(driver: Driver): boolean {
  const { automaticHold, companion } = driver.state;
  const { request, current } = driver.director.driverState;
  const isTaken = automaticHold || companion || request || isUserCommand(current);
  return isSourceCurrent(driver) && !isTaken && phaseOf(driver) === "free";
}

export function react(driver: Driver, current?: () => unknown): boolean {
  // Twice, because the guard may give a command of its own.
  if (!canReact(driver) || !holds(current) || !canReact(driver)) return false;
  const look = { id: "idleLook", label: "看看四周", manual: false, automatic: true };
  const ticket = dispatch(driver, look);
  if (!ticket.accepted) return false;
  const { request, current: placed } = driver.director.driverState;
  driver.state.reaction = { token: ticket.requestToken, request: request ?? placed, current };
  return true;
}

/** Ends a reaction whose guard has failed, unless another command has taken over. */
export function superviseReaction(driver: Driver): void {
  const { state, director } = driver;
  const { reaction } = state;
  if (!reaction) return;
  const isRunning = () =>
    state.lease?.requestToken === reaction.token &&
    (director.driverState.request ?? director.driverState.current) === reaction.request;
  if (isRunning() && holds(reaction.current)) return;
  state.reaction = null;
  if (isRunning()) dispatch(driver, { ...AT_EASE, manual: false, automatic: true });
}
