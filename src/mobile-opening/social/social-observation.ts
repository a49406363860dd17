// Not built yet: usage observations. Nothing is recorded, and no id is ever made.

export function observeSocial(_name: string, _properties: Record<string, unknown>): void {}

/** Empty when no id can be made; the caller then leaves the observation out. */
export function socialId(): string {
  return "";
}
