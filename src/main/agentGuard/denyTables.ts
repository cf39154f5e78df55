// Names of commands that are refused by name alone: here by the command analysis, and by the rules that
// the agent programs are given for their own permission systems.

export const GIT_DENY: readonly string[] = [
  'push',
  'merge',
  'rebase',
  'cherry-pick',
  'revert',
  'reset',
  'clean',
  'checkout',
  'restore',
  'update-ref',
  'reflog',
  'gc',
  'prune',
  'filter-repo',
  'filter-branch',
  'remote',
]

export const SYSTEM_DENY: readonly string[] = [
  'sudo',
  'doas',
  'kill',
  'pkill',
  'killall',
  'launchctl',
  'systemctl',
  'reboot',
  'shutdown',
  'halt',
  'mount',
  'umount',
  'mkfs',
  'dd',
  'diskutil',
  'fdisk',
]

/** Nested interpreters and wrappers: what they run can't be seen in the command line. */
export const HIDDEN: readonly string[] = [
  'eval',
  'exec',
  'source',
  '.',
  'sh',
  'bash',
  'zsh',
  'fish',
  'dash',
  'powershell',
  'pwsh',
  'cmd',
  'xargs',
  'parallel',
  'watch',
  'nohup',
  'setsid',
  'timeout',
  'nice',
  'chroot',
  'nsenter',
  'su',
  'osascript',
  'envsubst',
]

export const REMOTE: readonly string[] = ['ssh', 'scp', 'sftp', 'rsync']

export const CLOUD: readonly string[] = ['aws', 'gcloud', 'az', 'doctl', 'hcloud', 'heroku']

/** Database clients. */
export const DB: readonly string[] = ['psql', 'mysql', 'mariadb', 'sqlite3', 'mongosh', 'mongo', 'redis-cli', 'sqlcmd']
