const KEY = 'velmora:lastKillPort'
const MAX_TCP_PORT = 65535

export function isValidKillPort(port: unknown): port is number {
  return Number.isInteger(port) && (port as number) >= 1 && (port as number) <= MAX_TCP_PORT
}
/** Returns the port that was freed last. The browser stores it, so that the dialog can propose it again. */
export function loadLastKillPort(): number | null {
  const port = Number(globalThis.localStorage?.getItem(KEY))
  return isValidKillPort(port) ? port : null
}
export function saveLastKillPort(port: number): void {
  globalThis.localStorage?.setItem(KEY, String(port))
}
