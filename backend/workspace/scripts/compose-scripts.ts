/*
 * Offers `up` and `down` for a folder with a Compose file, whatever its text says.
 */
import { namedScripts, type ScriptSource } from './script-source.ts'

export const composeScripts: ScriptSource = {
  type: 'compose',
  files: ['compose.yaml', 'compose.yml', 'docker-compose.yaml', 'docker-compose.yml'],
  read: () => ({ scripts: namedScripts('docker compose', ['up', 'down']) }),
}
