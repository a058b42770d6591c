const KEY = 'velmora:lastKillPort'
const MAX_TCP_PORT = 65535

export function isValidKillPort(port: unknown): port is number {
  return Number.isInteger(port) && (port as number) >= 1 && (port as number) <= MAX_TCP_PORT
}
/** The port that was freed last; survives a reload. */
export function loadLastKillPort(): number | null {
  const port = Number(globalThis.localStorage?.getItem(KEY))
  return isValidKillPort(port) ? port : null
}
export function saveLastKillPort(port: number): void {
  globalThis.localStorage?.setItem(KEY, String(port))
}
