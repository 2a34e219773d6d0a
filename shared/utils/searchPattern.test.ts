import { expect, it } from 'vitest'

import { includesText, searchPattern } from './searchPattern'

it.each([
  ['muller', 'Müller', 'Müller'],
  ['MÜLLER', 'by Muller', 'Muller'],
  ['αθηνα', 'στην Αθήνα', 'Αθήνα'],
  ['da nang', 'Đà Nẵng', 'Đà Nẵng'],
  ['２.5', '2.5 and 2x5', '2.5'],
  ['straße (1)', 'Straße (1)', 'Straße (1)'],
  ['Größe', 'GRÖSSE 38', 'GRÖSSE'],
  ['grüsse', 'Viele Grüße!', 'Grüße'],
  ['flussschiff', 'Ein Flußschiff', 'Flußschiff'],
  ['読書', '読書会', '読書'],
  ["l'oeuvre", 'dans L’Œuvre', 'L’Œuvre'],
  ['l’œuvre', "l'oeuvre", "l'oeuvre"],
  // As a Vietnamese keyboard writes it, and as others do.
  ['ngo\u0323n', 'Ngọn hải đăng', 'Ngọn'],
  ['ngọn', 'Ngo\u0323n ha\u0309i', 'Ngo\u0323n'],
  ['thuộc', 'Thuốc độc thuô\u0323c loại A', 'thuô\u0323c'],
  ['hoá đơn', 'Hóa đơn tháng 5', 'Hóa đơn'],
  ['khỏe', 'sức khoẻ', 'khoẻ'],
  ['poète', 'Un poète', 'poète'],
  ['ÉCOLE', 'ecole', 'ecole'],
  ['المستاجر', 'قال المستأجر', 'المستأجر'],
  ['كِتاب', 'كتاب', 'كتاب'],
  ['كتاب', 'هذا كِتَابٌ جديد', 'كِتَابٌ'],
  ['שלום', 'שָׁלוֹם!', 'שָׁלוֹם'],
  ['ً', 'جداً', 'ً'],
  ['co2', 'fixes CO₂', 'CO₂'],
  ['m³', '5 m3', 'm3'],
  ['a.b', 'axb', undefined],
  ['a-b', 'axb', undefined],
  ['2027 年', '令和２０２７　年', '２０２７　年'],
  ['２０２７', 'in 2027', '2027'],
  ['10 000 €', 'Loyer : 10\u202F000\u00A0€', '10\u202F000\u00A0€'],
  ['ぱすぽーと', '旅券（パスポート）', 'パスポート'],
  ['がす', 'ｶﾞｽ料金', 'ｶﾞｽ'],
  ['ｶﾞｽ', 'ガス料金', 'ガス'],
  ['バス', '飛ばす', undefined],
])('finds "%s" in "%s"', (searched, text, found) => {
  expect(new RegExp(searchPattern(searched), 'iu').exec(text)?.[0]).toBe(found)
  expect(new RegExp(searchPattern(searched), 'i').exec(text)?.[0]).toBe(found)
})

it.each([
  ['bán', 'Bạn cần gì?', false],
  ['bán', 'Bán nhà ở Huế', true],
  ['évènement', 'Un événement', true],
  ['económico', 'Plano econômico', true],
])('finds a name by "%s" in "%s": %s', (searched, text, isFound) => {
  expect(includesText(text, searched)).toBe(isFound)
})
