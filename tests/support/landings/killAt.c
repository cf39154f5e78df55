// Ends a landing right before its n-th step that changes something in the main checkout or its git folder, whichever of its
// processes takes that step. Preloaded into all of them by moments.ts, which also says how to build it.

#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <limits.h>
#include <signal.h>
#include <stdarg.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

// The file that all processes and moments.ts share: four numbers and a text.
static struct shared {
  atomic_int count, target, core, mode;
  char step[PATH_MAX];
} *shared;

enum { ALL_KILLED, GIT_ENDED, GIT_FINISHES };

static const char *root;
static const long PAGE = 4096;

__attribute__((constructor)) static void start(void) {
  const char *file = getenv("KILL_AT_FILE");
  root = getenv("KILL_AT_ROOT");
  int fd = file && root ? open(file, O_RDWR) : -1;
  if (fd < 0) return;
  void *memory = mmap(NULL, sizeof *shared, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
  close(fd);
  if (memory == MAP_FAILED) return;
  int nobody = 0;
  shared = memory;
  // The core comes first.
  atomic_compare_exchange_strong(&shared->core, &nobody, getpid());
}

static int is_in(const char *path, const char *part) { return strstr(path, part) != NULL; }

// Whether this is the step. New objects and the task's own worktree can't harm the checkout.
static int is_target(const char *name, int folder, const char *path) {
  char parent[PATH_MAX] = "", link[64], full[2 * PATH_MAX];
  if (!shared || !path) return 0;
  snprintf(link, sizeof link, folder == AT_FDCWD ? "/proc/self/cwd" : "/proc/self/fd/%d", folder);
  if (*path != '/' && readlink(link, parent, sizeof parent - 1) < 0) return 0;
  snprintf(full, sizeof full, "%s%s%s", parent, *parent ? "/" : "", path);
  if (strncmp(full, root, strlen(root)) != 0) return 0;
  const char *inside = full + strlen(root);
  if (is_in(inside, "/.git/objects") || is_in(inside, "/.git/worktrees") || is_in(inside, "/.kivo/")) return 0;
  // Nothing is touched before the landing is noted.
  if (shared->count == 0 && !(is_in(inside, "/.git/kivo-landing") && strcmp(name, "rename") == 0)) return 0;
  if (atomic_fetch_add(&shared->count, 1) + 1 != shared->target) return 0;
  snprintf(shared->step, sizeof shared->step, "%s %s%s", name, inside, getpid() == shared->core ? "" : " (git)");
  return 1;
}

static void end(void) {
  kill(shared->core, SIGKILL);
  if (getpid() == shared->core) pause();
  // Git and what it has started are a group of their own.
  if (shared->mode == ALL_KILLED) kill(0, SIGKILL);
  if (shared->mode == GIT_ENDED) kill(0, SIGTERM);
}

#define REAL(name) ((__typeof__(&name))dlsym(RTLD_NEXT, #name))
#define STEP(name, folder, path) \
  if (is_target(name, folder, path)) end()

int rename(const char *from, const char *to) {
  STEP("rename", AT_FDCWD, to);
  return REAL(rename)(from, to);
}

int link(const char *from, const char *to) {
  STEP("link", AT_FDCWD, to);
  return REAL(link)(from, to);
}

int symlink(const char *target, const char *path) {
  STEP("symlink", AT_FDCWD, path);
  return REAL(symlink)(target, path);
}

int unlink(const char *path) {
  STEP("unlink", AT_FDCWD, path);
  return REAL(unlink)(path);
}

int unlinkat(int folder, const char *path, int flags) {
  STEP("unlink", folder, path);
  return REAL(unlinkat)(folder, path, flags);
}

int rmdir(const char *path) {
  STEP("rmdir", AT_FDCWD, path);
  return REAL(rmdir)(path);
}

int mkdir(const char *path, mode_t mode) {
  STEP("mkdir", AT_FDCWD, path);
  return REAL(mkdir)(path, mode);
}

int chmod(const char *path, mode_t mode) {
  STEP("chmod", AT_FDCWD, path);
  return REAL(chmod)(path, mode);
}

#define OPEN(name)                                                          \
  int name(const char *path, int flags, ...) {                              \
    va_list rest;                                                           \
    va_start(rest, flags);                                                  \
    mode_t mode = flags & (O_CREAT | O_TMPFILE) ? va_arg(rest, mode_t) : 0; \
    va_end(rest);                                                           \
    if ((flags & O_ACCMODE) != O_RDONLY) STEP("open", AT_FDCWD, path);      \
    return REAL(name)(path, flags, mode);                                   \
  }
OPEN(open)
OPEN(open64)

// A write that is cut short ends with a page.
ssize_t write(int file, const void *text, size_t size) {
  char link[64], path[PATH_MAX] = "";
  snprintf(link, sizeof link, "/proc/self/fd/%d", file);
  if (shared && size > 0 && readlink(link, path, sizeof path - 1) > 0 && *path == '/' &&
      is_target("write", AT_FDCWD, path)) {
    if (shared->mode != GIT_FINISHES) REAL(write)(file, text, size / 2 / PAGE * PAGE);
    end();
  }
  return REAL(write)(file, text, size);
}
