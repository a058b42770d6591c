import type { ExtensionConfig } from '@shared/extensions/settings.ts'
import { Secrets } from '../../storage/secrets.ts'
import type { Backend } from '../../service.ts'
import type { Manifest } from '../packages/manifest.ts'
import { EMPTY_CONFIG, type WholeConfig } from './config-edits.ts'

const KIND = 'extension-config'
interface Stored extends ExtensionConfig {
  revision: number
}

/** Returns to which addresses a secret is sent, and in which headers. */
function waysOut(manifest: Manifest, scope: 'global' | 'account', field: string): string {
  const own = manifest.permissions.credentials.filter(one => one.scope === scope && one.field === field)
  return own
    .map(({ header, origin }) => `${origin} ${header}`)
    .toSorted()
    .join()
}

/**
 * Returns a function that tells if another version may keep a secret. It may only if it sends the secret to the same addresses,
 * in the same headers.
 */
export function keptSecrets(before: Manifest, next: Manifest) {
  return (scope: string, field: string): boolean => {
    const kind = scope === 'global' ? 'global' : 'account'
    return waysOut(before, kind, field) === waysOut(next, kind, field)
  }
}

/** The person's settings for each extension. Secrets are stored in a file of their own. */
export class ConfigStore {
  private readonly secrets: Secrets

  constructor(private readonly backend: Pick<Backend, 'database' | 'folder'>) {
    this.secrets = new Secrets(backend.folder, 'extension-secrets.json')
  }

  revision(installationId: string): number {
    return this.stored(installationId)?.revision ?? 0
  }
  read(installationId: string): WholeConfig {
    const { revision: _, ...config } = this.stored(installationId) ?? { ...EMPTY_CONFIG, revision: 0 }
    const secrets = this.secrets.get(installationId)
    return { ...config, secrets: secrets ? (JSON.parse(secrets) as WholeConfig['secrets']) : {} }
  }
  write(installationId: string, { secrets, ...config }: WholeConfig): void {
    const held = Object.entries(secrets).filter(([, own]) => Object.keys(own).length)
    this.secrets.set(installationId, held.length ? JSON.stringify(Object.fromEntries(held)) : null)
    const stored: Stored = { ...config, revision: this.revision(installationId) + 1 }
    this.backend.database.documents.put(KIND, installationId, stored)
  }
  delete(installationId: string): void {
    this.secrets.set(installationId, null)
    this.backend.database.documents.delete(KIND, installationId)
  }

  /**
   * Deletes secrets that another version would send somewhere else. The person has to enter them again, because nothing proves
   * who has made a package.
   */
  forgetMovedSecrets(installationId: string, isKept: ReturnType<typeof keptSecrets>): void {
    const config = this.read(installationId)
    const secrets = Object.fromEntries(
      Object.entries(config.secrets).map(([scope, own]) => [
        scope,
        Object.fromEntries(Object.entries(own).filter(([field]) => isKept(scope, field))),
      ]),
    )
    if (JSON.stringify(secrets) !== JSON.stringify(config.secrets))
      this.write(installationId, { ...config, secrets })
  }

  private stored(installationId: string): Stored | undefined {
    return this.backend.database.documents.get<Stored>(KIND, installationId)
  }
}
