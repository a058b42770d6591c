import { programHere } from '@system/shells.ts'
import { type FoundScript, namedScripts, type ScriptSource, type SourceFolder } from './script-source.ts'

const hasAbove = (folder: SourceFolder, files: RegExp) =>
  folder.relative !== '' && folder.above !== null && [...folder.above.names].some(name => files.test(name))

export const gradleScripts: ScriptSource = {
  type: 'gradle',
  files: ['build.gradle.kts', 'build.gradle', 'settings.gradle.kts', 'settings.gradle'],
  read(text, folder) {
    // The tasks of a subproject are run from the top folder, so they aren't listed here.
    if (hasAbove(folder, /^settings\.gradle(\.kts)?$/)) return null
    const runner = folder.names.has('gradlew') ? programHere('gradlew') : 'gradle'
    const own = [...text.matchAll(/^\s*(?:task\s+|tasks\.(?:register|create)(?:<\w+>)?\(\s*["'])([\w-]+)/gm)]
    const tasks = [
      ...(/org\.springframework\.boot/.test(text) ? ['bootRun'] : []),
      ...(/\bapplication\b/.test(text) ? ['run'] : []),
      'build',
      'test',
      ...own.map(([, name]) => name!),
    ]
    return { scripts: namedScripts(runner, new Set(tasks)) }
  },
}

export const mavenScripts: ScriptSource = {
  type: 'maven',
  files: ['pom.xml'],
  read(text, folder) {
    if (hasAbove(folder, /^pom\.xml$/)) return null
    const runner = folder.names.has('mvnw') ? programHere('mvnw') : 'mvn'
    const goals: FoundScript[] = namedScripts(runner, ['package', 'test'])
    if (text.includes('spring-boot-maven-plugin'))
      goals.unshift({ name: 'run', command: `${runner} spring-boot:run` })
    const ownText = text.replace(/<parent>[^]*?<\/parent>/, '')
    return { label: /<artifactId>\s*([^<\s]+)/.exec(ownText)?.[1], scripts: goals }
  },
}
