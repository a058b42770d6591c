import { hostname, networkInterfaces } from 'node:os'

const PRIVATE = /^(?:10\.|192\.168\.|172\.(?:1[6-9]|2\d|3[01])\.)/
/** Matches networks of containers and virtual machines. No phone can reach these. */
const VIRTUAL = /^(?:br-|docker|lxc|veth|virbr|vbox|virtualbox|vmnet|vmware|vethernet)/i
/** Beginning of the hardware address that VirtualBox gives to its network. On Windows, that is just named "Ethernet 2". */
const VIRTUALBOX = '0a:00:27:'
/** Netmask of a network with a single address, as many VPNs have it. */
const ALONE = '255.255.255.255'

/**
 * Returns the addresses under which phones can reach this computer. Those of VPNs come last: a phone reaches them only if it uses the
 * same VPN, and the pairing link has the first address.
 */
export function listOwnAddresses(): string[] {
  // Tests set an address, because the computer on which they run may have no private network.
  if (process.env.ORVO_TEST_ADDRESS) return [process.env.ORVO_TEST_ADDRESS]
  return Object.entries(networkInterfaces())
    .filter(([name]) => !VIRTUAL.test(name))
    .flatMap(([, all]) => all ?? [])
    .filter(({ family, internal, mac }) => family === 'IPv4' && !internal && !mac.startsWith(VIRTUALBOX))
    .filter(({ address }) => PRIVATE.test(address))
    .toSorted((one, other) => Number(one.netmask === ALONE) - Number(other.netmask === ALONE))
    .map(({ address }) => address)
}
/** Returns the name by which many home networks know this computer. Null if its host name can't be used for that. */
export function findLocalName(): string | null {
  const name = hostname().split('.')[0]!.toLowerCase()
  return /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/.test(name) ? `${name}.local` : null
}
