/*
 * Checks how record text is cleaned, in four tables of input and expected output. The first three
 * call one function each: for stripping HTML, adding delimiter rows and repairing markers. The
 * last goes through sectionPlainText, so it covers the repairs, the parser and the plain-text
 * output together.
 */
import { expect, it } from 'vitest'
import { sectionPlainText } from '../section-content'
import { stripHtmlDeep } from './html'
import { addTableDelimiterRows, repairMarkers } from './markdown-repairs'

// "A &amp; B" stays as it is because it holds no tag, and entities are decoded only in text that
// does. "&amp;lt;" shows that decoding happens once: it ends as "&lt;", not as "<".
it.each([
  ['<p>One</p><p class="x">Two &amp; K&nbsp;&le;&#32;5</p>', 'One\n\nTwo & K ≤ 5'],
  ['<UL><li data-checked>a</li><li>b<br/>c</li></UL>', '- a\n- b\nc'],
  ['Give if SBP <target and HR >60', 'Give if SBP <target and HR >60'],
  ['<b>Hold</b> if K <a level of >5', 'Hold if K <a level of >5'],
  ['<p>&lt;b&gt; &amp;lt;</p>', '<b> &lt;'],
  ['A &amp; B', 'A &amp; B'],
  ['a | b<br>c | d', 'a | b\nc | d'],
  ['<s>5 mg</s> 10 mg, WBC 4 x 10<sup>9</sup>/L', '~~5 mg~~ 10 mg, WBC 4 x 10^9/L'],
  ['<p><span style="text-decoration: line-through;">Aspirin</span> Zinc</p>', '~~Aspirin~~ Zinc'],
  ['<table><tr><td>10</td><td>5<br>mg</td></tr><tr><td>1</td><td>2</td></tr></table>', '10 | 5 mg\n1 | 2'],
  ['<div>Warfarin 2<p>5 mg</p></div><dl><dt>HR 8</dt><dd>0</dd></dl>', 'Warfarin 2\n5 mg\n\nHR 8\n0'],
  ['<pre>Ward 1</pre>2 Dec', 'Ward 1\n2 Dec'],
  ['<ul><li><p>a</p></li><li>b<ul><li>c</li></ul></li></ul>', '- a\n\n- b\n- c'],
])('strips the HTML of %j', (text, plain) => {
  // Wrapped in an object and an array to exercise the recursion; the number has to come back
  // unchanged.
  expect(stripHtmlDeep({ note: [text, 1] })).toEqual({ note: [plain, 1] })
})

it.each([
  ['a | b\n1 | 2', 'a | b\n--- | ---\n1 | 2'],
  ['|a|b|\n|-|-|\n|1|2|', '|a|b|\n|-|-|\n|1|2|'],
  ['a | b\n1 | 2 | 3', 'a | b\n1 | 2 | 3'],
  ['```\na | b\n1 | 2\n```', '```\na | b\n1 | 2\n```'],
])('adds a delimiter row to %j only if it lacks one', (text, table) => {
  expect(addTableDelimiterRows(text)).toBe(table)
})

// "** odd" splits into two pieces, and an even count means an unpaired marker, so the line is left
// alone.
it.each([
  ['See** the plan **now', 'See **the plan** now'],
  ['**Plan:**rest', '**Plan:** rest'],
  ['** odd', '** odd'],
  ['`a` ** b **', '`a` ** b **'],
  ['~~~\n** a **\n~~~', '~~~\n** a **\n~~~'],
  [' 1. a\n 2. b\n3. c\n5. d', ' 1. a\n 2. b\n3. c\n5\\. d'],
])('repairs the markers of %j', (text, repaired) => {
  expect(repairMarkers(text)).toBe(repaired)
})

// A markdown list counts on from its first number, so 46 after 36 would be read as 37; these
// numbers have to survive.
it.each([
  ['2*5 mg, then 3*10 mg *daily*', '2*5 mg, then 3*10 mg daily'],
  ['5~10 mg, then 20~30 mg', '5~10 mg, then 20~30 mg'],
  ['[Plan]: rest', '[Plan]: rest'],
  ['+ ve for NS1\n\n> 3 weeks\n\n- + ve\n- - 2.50 DS', '+ ve for NS1\n\n> 3 weeks\n\n- + ve\n- - 2.50 DS'],
  ['# femur\n\nAllergies:\n-', '# femur\n\nAllergies:\n-'],
  ['1. > 3 weeks\n2. + ve for NS1', '1. > 3 weeks\n2. + ve for NS1'],
  ['36. Caries\n46. Missing\n\n2021. LSCS', '36. Caries\n46. Missing\n\n2021. LSCS'],
  ['1. a\n2. b\n   1. c\n3. d', '1. a\n2. b\n  1. c\n3. d'],
  ['    **indented**', 'indented'],
  ['3. a\n   - b\n4. c\n\n> d\n\nx | y\n--- | ---\n1 | 2', '3. a\n  - b\n4. c\n\nd\n\nx | y\n1 | 2'],
])('reads the markdown %j without losing text', (markdown, text) => {
  expect(sectionPlainText({ kind: 'NARRATIVE', payload: { markdown } })).toEqual([text])
})
