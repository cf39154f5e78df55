/*
 * Decides for deployment tools, migration tools, gh, curl and wget whether a command line only
 * looks or could change something elsewhere. A rule either returns, after noting the files it
 * touches in the command's targets, or refuses by failing, which ends the analysis of the whole
 * line. Rules wrapped in reading() run their own check first and then have the remaining words
 * noted as files read. Subcommands and options that no list or pattern here knows are refused, so
 * a new one has to be added before it passes.
 */
import { refuse } from '../verdict.ts'
import { recordOutputs } from './buildTools.ts'
import {
  beforeOptionEnd,
  hasShortOption,
  reading,
  record,
  refused,
  splitOption,
  type CommandRule,
  type SimpleCommand,
} from './simpleCommand.ts'

/** The first arguments with which these tools only look. */
const LOOKING: Readonly<Record<string, readonly string[]>> = {
  vercel: [],
  kamal: [],
  netlify: [],
  eas: [],
  fly: ['status', 'logs'],
  flyctl: ['status', 'logs'],
  terraform: ['version', 'validate', 'fmt', 'plan'],
  pulumi: ['version', 'preview'],
  helm: ['list', 'status', 'get', 'show', 'version'],
  kubectl: ['get', 'describe', 'logs', 'version'],
  docker: ['ps', 'images', 'inspect', 'logs', 'version', 'build'],
  podman: ['ps', 'images', 'inspect', 'logs', 'version', 'build'],
}

/**
 * These are refused whatever their arguments are, a plain status query included.
 */
const MIGRATIONS = [
  'prisma',
  'drizzle-kit',
  'knex',
  'sequelize',
  'alembic',
  'diesel',
  'rails',
  'rake',
  'flyway',
  'liquibase',
]

/** Programs that reach other computers, the things that run there, and databases. */
export const REMOTE_RULES: readonly (readonly [name: string, rule: CommandRule])[] = [
  ...Object.keys(LOOKING).map((name) => [name, reading(inspectDeployment)] as const),
  ...MIGRATIONS.map((name) => [name, refused('Database migration or script execution')] as const),
  [
    'gh',
    reading(({ args: [topic = '', action = ''] }) => {
      // Topic and action must be the first two arguments: in "gh -R a/b pr list" the topic is
      // "-R", so the command is refused.
      const looks =
        ['pr', 'issue', 'repo', 'run', 'release'].includes(topic) &&
        ['view', 'list', 'status', 'diff', 'checks'].includes(action)
      if (!looks) refuse('External service mutation')
    }),
  ],
  ['curl', reading(inspectCurl)],
  ['wget', refuseWget],
]

function inspectDeployment(command: SimpleCommand): void {
  const { name, args } = command
  // A missing argument counts as '', which no list holds, and an empty list matches nothing, so
  // "vercel" is refused in every form.
  if (!LOOKING[name]?.includes(args[0] ?? '')) refuse('Deployment or infrastructure mutation')
  if (args[0] === 'build') inspectImageBuild(command)
  recordOutputs(command)
}

const BUILD_FLAG = /^--(?:no-cache|pull|quiet)$/
const BUILD_VALUE = /^(?:-t|--tag|-f|--file|--build-arg|--target|--platform|--progress|--label)$/

function inspectImageBuild(command: SimpleCommand): void {
  const args = beforeOptionEnd(command.args)
  // Index 0 holds "build". Words without a dash, such as the context folder, are skipped here and
  // noted as reads afterwards by reading().
  for (let index = 1; index < args.length; index += 1) {
    const argument = args[index]!
    const [option, attached] = splitOption(argument)
    if (!argument.startsWith('-') || argument === '-q') continue
    if (BUILD_FLAG.test(option)) {
      if (attached !== undefined && attached !== 'true' && attached !== 'false') refuse('Invalid build flag value')
    } else if (BUILD_VALUE.test(option)) {
      // "-t a" takes two arguments and "--file=D" one; without this step the detached value would
      // be judged as an argument of its own.
      if (attached === undefined) index += 1
      const value = attached ?? args[index]
      // A value with a dash is refused, so "-t --push" can't pass an option off as a tag.
      if (!value || value.startsWith('-')) refuse('Missing or unverified build option value')
      if (option === '-f' || option === '--file') record(command, value, 'read')
    } else if (/^-f./s.test(argument)) {
      record(command, argument.slice(2), 'read')
    } else if (!/^-t./s.test(argument)) {
      refuse('Build publication, export or unverified option requires approval')
    }
  }
}

const CURL_FLAG = /^(?:-[qsSfLIiv]+|--(?:disable|silent|show-error|fail|location|head|include|verbose)|https?:\/\/.*)$/s

function inspectCurl(command: SimpleCommand): void {
  const { args } = command
  for (let index = 0; index < args.length; index += 1) {
    const argument = args[index]!
    if (argument === '-o' || argument === '--output') {
      index += 1
      recordDownload(command, args[index])
    } else if (argument.startsWith('--output=')) {
      recordDownload(command, argument.slice('--output='.length))
    } else if (['--max-time', '--connect-timeout', '--retry'].includes(argument)) {
      index += 1
      if (!/^\d+(?:\.\d+)?$/.test(args[index] ?? '')) refuse('Invalid curl option value')
    } else if (!CURL_FLAG.test(argument)) {
      // An output name glued to its option, as in "-oc" or "-sLo c", ends here too.
      refuse('HTTP mutation or unverified curl option/output')
    }
  }
}

/** In a file name curl replaces "#1" by a part of the URL, which may be any path. */
function recordDownload(command: SimpleCommand, path: string | undefined): void {
  if (path !== undefined && /#\d/.test(path)) refuse('HTTP mutation or unverified curl option/output')
  record(command, path)
}

function refuseWget({ args }: SimpleCommand): void {
  const sendsOrRuns = args.some(
    (argument) =>
      /^--(?:post|method|body|config|execute|use-askpass)/.test(argument) ||
      hasShortOption(argument, 'e') ||
      hasShortOption(argument, 'i'),
  )
  // Both ways end in a refusal; this test only picks the reason.
  if (sendsOrRuns) refuse('HTTP mutation or unverified wget configuration')
  refuse('Unverified wget output; use curl with an explicit output path')
}
