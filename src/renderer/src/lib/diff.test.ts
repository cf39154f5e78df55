/*
 * Feeds hand-written git patches to parseDiff and compares the path, lines and signs of each file
 * that comes out. The cases go for what git's format leaves open: names with blanks or quotes,
 * removed lines that look like headers, and merges compared with two sides.
 */
import { expect, test } from 'vitest'
import { parseDiff } from './diff.ts'

test('a patch is read file by file, and only its headers go', () => {
  const patch = `warning: ignored
diff --git a/new name.sql b/new name.sql
similarity index 90%
rename from old.sql
rename to new name.sql
index 1111111..2222222 100644
--- a/old.sql
+++ b/new name.sql
@@ -1,3 +1,3 @@
 select 1;
--- drop the old rows
+++ counter;
\\ No newline at end of file
diff --git a/run.sh b/run.sh
old mode 100644
new mode 100755
diff --git "a/say \\"hi\\"\\t.txt" "b/say \\"hi\\"\\t.txt"
`
  // The warning is dropped because no file is open yet. Mode lines stay, as no entry of HEADERS
  // matches them.
  expect(parseDiff(patch)).toEqual([
    {
      path: 'old.sql → new name.sql',
      lines: ['@@ -1,3 +1,3 @@', ' select 1;', '--- drop the old rows', '+++ counter;', '\\ No newline at end of file'],
      signs: 1,
    },
    { path: 'run.sh', lines: ['old mode 100644', 'new mode 100755'], signs: 1 },
    { path: 'say "hi"\t.txt', lines: [], signs: 1 },
  ])
  expect(parseDiff('')).toEqual([])
})

test('a folder whose name ends in " b" stays whole in the headings', () => {
  const patch = `diff --git a/plan b/a b/plan b/a
new file mode 100644
diff --git a/plan b/old b/plan b/new
similarity index 100%
rename from plan b/old
rename to plan b/new
diff --git a/plan b/new b/plan b/copy
similarity index 100%
copy from plan b/new
copy to plan b/copy`
  // Cutting at the first " b/" would make "a b/plan b/a" of the first heading.
  expect(parseDiff(patch).map(({ path }) => path)).toEqual(['plan b/a', 'plan b/old → plan b/new', 'plan b/copy'])
})

test('a file in conflict is read with the signs of both sides', () => {
  // The first blank of "@@@ -1,1" is at index 3, which gives 2 signs.
  const hunk = ['@@@ -1,1 -1,1 +1,5 @@@', '++<<<<<<< HEAD', ' +ours', '++=======', '+ theirs', '++>>>>>>> other']
  const patch = `diff --cc src/a b.txt
index 1111111,2222222..0000000
--- a/src/a b.txt
+++ b/src/a b.txt
${hunk.join('\n')}
`
  expect(parseDiff(patch)).toEqual([{ path: 'src/a b.txt', lines: hunk, signs: 2 }])
})
