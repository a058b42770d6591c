import { hostname, networkInterfaces } from 'node:os'

const PRIVATE = /^(?:10\.|192\.168\.|172\.(?:1[6-9]|2\d|3[01])\.)/
/** Networks of containers and virtual machines, which no phone can reach. */
const VIRTUAL = /^(?:br-|docker|lxc|veth|virbr|vbox|vmnet|vethernet)/i

/** The addresses at which devices in the home network can reach this computer. */
export function listOwnAddresses(): string[] {
  // Test machines may have no private network.
  if (process.env.ORVO_TEST_ADDRESS) return [process.env.ORVO_TEST_ADDRESS]
  return Object.entries(networkInterfaces())
    .filter(([name]) => !VIRTUAL.test(name))
    .flatMap(([, all]) => all ?? [])
    .filter(({ address, family, internal }) => family === 'IPv4' && !internal && PRIVATE.test(address))
    .map(({ address }) => address)
}
/** The name by which many networks know this computer; null when its host name isn't suitable. */
export function findLocalName(): string | null {
  const name = hostname().split('.')[0]!.toLowerCase()
  return /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/.test(name) ? `${name}.local` : null
}
