/*
 * Checks the detection of secrets from both sides: password words of several languages must count,
 * while harmless names that merely contain such a word must not.
 */
import { expect, test } from 'vitest'
import { HIDDEN, hideSecretsInText } from './secret-words.ts'
import { mayBeKept } from './terminals/kept-commands.ts'

test.each(['DB_PASSWORD', 'DB_PASSWORT', 'MOT_DE_PASSE', 'dbSifre', 'CONTRASENA'])(
  'the value of %s is neither kept with a command nor sent to an agent',
  name => {
    expect(mayBeKept(`${name}=geheim ./run`)).toBe(false)
    expect(hideSecretsInText(`export ${name}="so geheim" # ok`)).toBe(`export ${name}=${HIDDEN} # ok`)
  },
)
// `PASSAGE` and `COMPASS_HOST` contain `PASS`, but only whole words of a name count.
test.each(['PASSAGE=3 ./run', 'git log --grep=passing', 'COMPASS_HOST=x ./run'])(
  '%s is no secret',
  command => {
    expect([mayBeKept(command), hideSecretsInText(command)]).toEqual([true, command])
  },
)
