/*
 * Covers the way from a `string:` reference to the shown text, and the way an alarm message gets
 * its value. A lookup tries the wanted language, then the project's languages in order, then any
 * non-empty translation, and ends at the fallback or the id. For alarms, a recorded message is
 * first traced back to its template, so that it can be translated and its number rewritten for the
 * reader.
 */
import { expect, test } from 'vitest'
import type { Tag } from '../records/tags.ts'
import {
  alarmMessage,
  formatAlarmMessage,
  nextLanguage,
  projectLanguages,
  resolveLocalizedText,
  resolveString,
} from './localized-strings.ts'

/**
 * The locale is `de`, but `en` leads the languages. For `greet` the empty German text counts as
 * missing, so English stands in; the second `greet` entry must be ignored, or `Zweiter` would
 * appear.
 */
const project = {
  settings: { locale: 'de', languages: ['en', 'de'] },
  strings: [
    { id: 'greet', values: { fr: 'Salut', en: 'Hello', de: '' } },
    { id: 'greet', values: { de: 'Zweiter' } },
    { id: 'only', values: { de: '', fr: 'Seul' } },
    { id: 'empty', values: { en: '' } },
    { id: 'Start', values: { en: 'Start', de: 'Los' } },
  ],
}

// A blank language is trimmed away and gives the first project language, not the locale: `Start`
// rather than `Los`. `constructor` must not find an inherited object property.
test.each<[string | undefined, string | undefined, string]>([
  ['string:greet', undefined, 'Hello'],
  ['string:greet', 'fr', 'Salut'],
  ['string:greet', 'constructor', 'Hello'],
  ['string:only', undefined, 'Seul'],
  ['string:empty', undefined, 'empty'],
  ['string:missing', undefined, 'missing'],
  ['string:Start', undefined, 'Los'],
  ['string:Start', ' ', 'Start'],
  ['string:1x', undefined, 'string:1x'],
  ['string:a b', undefined, 'string:a b'],
  ['string:', undefined, 'string:'],
  ['Plain', undefined, 'Plain'],
  [undefined, undefined, ''],
])('%s in language %s', (text, language, shown) => {
  expect(resolveString(project, text, language)).toBe(shown)
})

test('a fallback stands in only where the project has no text', () => {
  expect(resolveLocalizedText(project, { key: ' missing ', fallback: 'Begin' })).toBe('Begin')
  expect(resolveLocalizedText(project, { key: 'missing', fallback: '' })).toBe('missing')
  expect(resolveLocalizedText(project, { fallback: 'Begin' })).toBe('')
  // The translation is the same text as the id.
  expect(resolveLocalizedText(project, { key: 'Start', fallback: 'Begin' }, 'en')).toBe('Start')
})

test('languages of a project, and the way through them', () => {
  expect(projectLanguages({ settings: { languages: [' ', 'fr'] } })).toEqual(['fr'])
  expect(projectLanguages({ settings: { languages: [], locale: ' ' } })).toEqual(['en'])
  expect(projectLanguages(undefined)).toEqual(['en'])
  const next = (current: string) => nextLanguage(['en', 'de', 'fr'], current)
  // `it` is not in the list, so its index of -1 plus 1 gives the first language.
  expect([next('en'), next('fr'), next('it')]).toEqual(['de', 'en', 'en'])
  expect([nextLanguage([], ''), nextLanguage([], 'it')]).toEqual(['en', 'it'])
})

test('a message shows its value literally, everywhere', () => {
  // As a plain replacement string, `$&` would insert the matched `{value}` instead.
  expect(formatAlarmMessage('{value} of {max}: {value}', '$&')).toBe('$& of {max}: $&')
  expect(formatAlarmMessage('at {value} bar', null)).toBe('at  bar')
  expect(formatAlarmMessage('الغرفة: {value} °C', -18)).toBe('الغرفة: \u200e-18 °C')
})

test('so does a message that is translated only where it is read', () => {
  const strings = [{ id: 'hot', values: { de: 'Zu warm: {value} °C', fr: '{value} °C' } }]
  // Without a tag the number keeps its point, even in German.
  const alarm = { message: 'string:hot', value: 71.5 }
  expect(alarmMessage({ strings }, alarm, 'de')).toBe('Zu warm: 71.5 °C')
})

test('a number in a message has the decimals of its tag, and is written as its reader writes numbers', () => {
  const reads = (template: string, value: string | number, more: object = {}, recorded?: string) => {
    const tag = {
      name: 'T',
      dataType: 'float64',
      decimals: 1,
      alarms: [{ id: 'hi', message: template }],
      ...more,
    }
    const message = recorded ?? formatAlarmMessage(template, value, tag as Tag)
    const alarm = { tag: 'T', alarmId: 'hi', message, value }
    return [message, alarmMessage({ tags: [tag as Tag] }, alarm, 'de')]
  }
  // Only the filled-in number is rewritten; the 1.5 in the template's own wording keeps its point.
  expect(reads('Tank 1.5: {value} °C', 1.4999999999999998)).toEqual(['Tank 1.5: 1.5 °C', 'Tank 1.5: 1,5 °C'])
  // The value comes from the journal.
  expect(reads('{value} Pa', '-1.7999999999999998')).toEqual(['-1.8 Pa', '-1,8 Pa'])
  expect(reads('Fault {value}', 5021)).toEqual(['Fault 5021', 'Fault 5021'])
  expect(reads('Batch {value}', '007.50', { dataType: 'string' })).toEqual(['Batch 007.50', 'Batch 007.50'])
  const digits = '17.619674225456556'
  // The tag's one decimal would give `Tank: 17.6`, which differs from the recorded text; the match
  // comes from the second try, without the tag.
  expect(reads('Tank: {value}', digits, {}, `Tank: ${digits}`)[1]).toBe('Tank: 17,6')
  // A message that the project now words otherwise stays as it was recorded.
  expect(reads('Tank 2: {value}', 1.5, {}, 'Tank 1: 1.5')[1]).toBe('Tank 1: 1.5')
})
