/** Variables that these tools read: for options, for folders that they write in, for programs that they start. */
const TOOL_VARIABLE =
  /^(?:BASH|GIT_|LD_|DYLD_|PERL|RUBY|NODE_|PYTHON|PYTEST|COVERAGE_|CARGO|RUST|GO[A-Z0-9]+$|TF_|KUBE|HELM_|PULUMI_|DOCKER_|BUILDX_|BUILDKIT_|GH_|OPENSSL_|(?:npm_config|pnpm|yarn)_)/i

/** The ones among them that only name a mode, a colour, an account or a value for the project's own code. */
const MODE_VARIABLE = new RegExp(
  `^(?:${[
    'NODE_(?:ENV|NO_WARNINGS|DISABLE_COLORS|DEBUG|TLS_REJECT_UNAUTHORIZED)',
    'PYTHON(?:UNBUFFERED|DONTWRITEBYTECODE|HASHSEED|IOENCODING|UTF8|FAULTHANDLER|DEVMODE|ASYNCIODEBUG|OPTIMIZE)',
    'CARGO_(?:TERM_[A-Z_]+|INCREMENTAL|NET_OFFLINE|BUILD_JOBS)',
    'RUST_(?:LOG|BACKTRACE|LIB_BACKTRACE|TEST_THREADS|MIN_STACK)',
    'GO(?:OS|ARCH|ARM|AMD64|ARM64|WASM|MAXPROCS|GC|MEMLIMIT|TRACEBACK|DEBUG|111MODULE|EXPERIMENT|PROXY|PRIVATE|SUMDB)',
    'TF_(?:LOG|INPUT|IN_AUTOMATION|WORKSPACE|VAR_\\w+)',
    'DOCKER_(?:BUILDKIT|DEFAULT_PLATFORM)',
    'BUILDKIT_PROGRESS',
    'GH_(?:TOKEN|REPO|HOST)',
    'PULUMI_(?:CONFIG_PASSPHRASE|ACCESS_TOKEN|STACK)',
    'ESLINT_USE_FLAT_CONFIG',
  ].join('|')})$`,
)

/** In zsh "path" is another name of PATH. */
const FILE_VARIABLE = /(?:^(?:TMP|TEMP|ENV)|PATH|HOME|DIR|DIRECTORY|FOLDER|(?<!PRO)FILE|CACHE|PREFIX|CONFIG|CONF)$/i

const PROGRAM_VARIABLE = /(?:^(?:VISUAL|ARGV0|CC|CXX|LD|AR|FC|PKG_CONFIG)|BROWSER|EDITOR|PAGER|SHELL|WRAPPER)$/i
const HARMLESS_PROGRAMS = ['', 'none', 'cat']

const OPTIONS_VARIABLE = /(?:OPTIONS|OPTS|ARGS|FLAGS)$/i
const PLAIN_SWITCHES = /^(?:--?[a-z][\w-]*(?: +|$))*$/i

/** Whether a command with this variable may do more than its words say: run another program, or write elsewhere. */
export function changesExecution(assignment: string): boolean {
  const equals = assignment.indexOf('=')
  const name = assignment.slice(0, equals)
  const value = assignment.slice(equals + 1)
  if (MODE_VARIABLE.test(name)) return false
  return (
    TOOL_VARIABLE.test(name) ||
    FILE_VARIABLE.test(name) ||
    (PROGRAM_VARIABLE.test(name) && !HARMLESS_PROGRAMS.includes(value)) ||
    (OPTIONS_VARIABLE.test(name) && !PLAIN_SWITCHES.test(value))
  )
}
