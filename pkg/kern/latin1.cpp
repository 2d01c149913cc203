// Compose sequences: a table of beginnings, of the keys that may end each, and of
// what they give.
//
// The first row that fits the beginning decides. So rows that begin with two keys
// stand before the row that begins with the first of them alone.

#include "pkg/kern/latin1.h"

#include <algorithm>
#include <string_view>

namespace kern {

struct Cvlist {
  std::string_view ld;     // one or two keys that begin the sequence
  std::string_view si;     // the last key, one of these,
  std::u16string_view so;  // gives the character at the same place
};

static constexpr Cvlist latintab[] = {
    {" ", " i", u"␣ı"},
    {"w", "kqrbnp", u"♔♕♖♗♘♙"},
    {"x", "O", u"⊗"},
    {"f", "a", u"∀"},
    {"=", "V:=O<>", u"⇒≕≡⊜⋜⋝"},
    {"V", "=", u"⇐"},
    {"7", "8", u"⅞"},
    {"5", "68", u"⅚⅝"},
    {"4", "5", u"⅘"},
    {"R", "R", u"ℝ"},
    {"Q", "Q", u"ℚ"},
    {"P", "P", u"ℙ"},
    {"C", "CAU", u"ℂ⋂⋃"},
    {"e", "nmsl", u"–—∅⋯"},
    {"b", "u0123456789+-=()kqrbnp", u"•₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎♚♛♜♝♞♟"},
    {"@e", "h", u"э"},
    {"@'", "'", u"ъ"},
    {"@s", "hc", u"шщ"},
    {"@c", "h", u"ч"},
    {"@t", "s", u"ц"},
    {"@k", "h", u"х"},
    {"@z", "h", u"ж"},
    {"@y", "euao", u"еюяё"},
    {"@E", "Hh", u"ЭЭ"},
    {"@S", "HhCc", u"ШШЩЩ"},
    {"@C", "Hh", u"ЧЧ"},
    {"@T", "Ss", u"ЦЦ"},
    {"@K", "Hh", u"ХХ"},
    {"@Z", "Hh", u"ЖЖ"},
    {"@@", "EZKSTYezksty'", u"ЕЗКСТЫезкстыь"},
    {"@Y", "OoEeUuAa", u"ЁЁЕЕЮЮЯЯ"},
    {"@", "ABVGDIJLMNOPRUFXabvgdijlmnoprufx", u"АБВГДИЙЛМНОПРУФХабвгдийлмнопруфх"},
    {"*", "ABGDEZYHIKLMNCOPRSTUFXQWabgdezyhiklmncoprstufxqw*",
     u"ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩαβγδεζηθικλμνξοπρστυφχψω∗"},
    {"G", "-", u"Ǥ"},
    {"N", "JjN", u"Ǌǋℕ"},
    {"2", "-35", u"ƻ⅔⅖"},
    {"z", "-", u"ƶ"},
    {"Z", "-Z", u"Ƶℤ"},
    {"Y", "R", u"Ʀ"},
    {"h", "v-", u"ƕℏ"},
    {"$*", "hfk", u"ϑϕϰ"},
    {"$", "fVavgHILlpRBeEFMo", u"ƒƲɑʋℊℋℐℒℓ℘ℛℬℯℰℱℳℴ"},
    {"t", "-smefu", u"ŧς™∃∴⊢"},
    {"T", "-u", u"Ŧ⊨"},
    {"L", "-Jj&|", u"ŁǇǈ⋀⋁"},
    {"i", "j-fsbp", u"ĳɨ∞∫⊆⊇"},
    {"I", "J-", u"ĲƗ"},
    {"H", "-H", u"Ħℍ"},
    {"v\"", "Uu", u"Ǚǚ"},
    {"v", "CcDdEeLlNnRrSsTtZzAaIiOoUuGgKkj", u"ČčĎďĚěĽľŇňŘřŠšŤťŽžǍǎǏǐǑǒǓǔǦǧǨǩǰ"},
    {"u", "AEeGgIiOoUu-a", u"ĂĔĕĞğĬĭŎŏŬŭʉ↑"},
    {":", "-=()", u"÷≔☹☺"},
    {"a", "ebn", u"æ↔∠"},
    {"/", "Oo", u"Øø"},
    {"Dv", "Zz", u"Ǆǅ"},
    {"D", "-e", u"Ð∆"},
    {"A", "E", u"Æ"},
    {"o", "AaeUuiO", u"ÅåœŮůƣ⊚"},
    {"~!", "=", u"≆"},
    {"~", "ANOanoIiUu-=~", u"ÃÑÕãñõĨĩŨũ≃≅≈"},
    {"^", "AEIOUaeiouCcGgHhJjSsWwYy", u"ÂÊÎÔÛâêîôûĈĉĜĝĤĥĴĵŜŝŴŵŶŷ"},
    {"`\"", "Uu", u"Ǜǜ"},
    {"`", "AEIOUaeiou", u"ÀÈÌÒÙàèìòù"},
    {"?", "?!", u"¿‽"},
    {"3", "458", u"¾⅗⅜"},
    {"1", "423568", u"¼½⅓⅕⅙⅛"},
    {">!", "=~", u"≩⋧"},
    {">", ">=~<", u"»≥≳≷"},
    {",", ",CcAaEeGgIiKkLlNnRrSsTtUuOo", u"¸ÇçĄąĘęĢģĮįĶķĻļŅņŖŗŞşŢţŲųǪǫ"},
    {".", ".CcEeGgILlZzO", u"·ĊċĖėĠġİĿŀŻż⊙"},
    {"p", "gOdrt", u"¶℗∂∏∝"},
    {"m", "iuo", u"µ×∈"},
    {"'\"", "Uu", u"Ǘǘ"},
    {"'", "'AEIOUYaeiouyCcgLlNnRrSsZz", u"´ÁÉÍÓÚÝáéíóúýĆćģĹĺŃńŔŕŚśŹź"},
    {"+", "-O", u"±⊕"},
    {"dv", "z", u"ǆ"},
    {"d", "e-zgda", u"°ðʣ†‡↓"},
    {"_,", "Oo", u"Ǭǭ"},
    {"_.", "Aa", u"Ǡǡ"},
    {"_\"", "UuAa", u"ǕǖǞǟ"},
    {"_", "_AaEeIiOoUu", u"¯ĀāĒēĪīŌōŪū"},
    {"r", "O'\"", u"®’”"},
    {"-*", "l", u"ƛ"},
    {"-", "-Dd:HLlTtbIZz2Ggiuh>+~O", u"\u00ADÐð÷ĦŁłŦŧƀƗƵƶƻǤǥɨʉℏ→∓≂⊖"},
    {"n", "oj", u"¬ǌ"},
    {"<!", "=~", u"≨⋦"},
    {"<", "<-=~>", u"«←≤≲≶"},
    {"s", "a231os0456789+-=()nturbp", u"ª²³¹ºß⁰⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿ∍∑√⊂⊃"},
    {"O", "crEIp+-x/.o*=", u"©®ŒƢ℗⊕⊖⊗⊘⊙⊚⊛⊜"},
    {"\"*", "IUiu", u"ΪΫϊϋ"},
    {"\"", "\"AEIOUaeiouyY", u"¨ÄËÏÖÜäëïöüÿŸ"},
    {"S", "S", u"§"},
    {"|", "|Pp", u"¦Þþ"},
    {"y", "$", u"¥"},
    {"g", "$-r", u"¤ǥ∇"},
    {"l", "$-j'\"&|z", u"£łǉ‘“∧∨⋄"},
    {"c", "$Oaug", u"¢©∩∪≅"},
    {"!~", "-=~", u"≄≇≉"},
    {"!", "!?m=<>bp", u"¡‽∉≠≮≯⊄⊅"},
};

static_assert(std::ranges::all_of(latintab, [](const Cvlist& row) {
  return row.si.size() == row.so.size();
}));

static int32_t digit(int32_t key) {
  if (key >= '0' && key <= '9') return key - '0';
  if (key >= 'a' && key <= 'f') return key - 'a' + 10;
  if (key >= 'A' && key <= 'F') return key - 'A' + 10;
  return -1;
}

static int32_t Unicode(std::span<const int32_t> digits) {
  int32_t rune = 0;
  for (int32_t key : digits) {
    if (digit(key) < 0) return -1;
    rune = rune << 4 | digit(key);
  }
  return rune;
}

int32_t Latin1(std::span<const int32_t> keys) {
  if (keys[0] == 'X') return keys.size() < kMostkeys ? -kMostkeys : Unicode(keys.subspan(1));
  for (const Cvlist& row : latintab) {
    if (row.ld[0] != keys[0]) continue;
    if (keys.size() == 1) return -2;
    if (row.ld.size() == 2 && row.ld[1] != keys[1]) continue;
    if (keys.size() == row.ld.size()) return -3;
    auto last = std::ranges::find(row.si, keys[row.ld.size()]);
    return last == row.si.end() ? -1 : row.so[size_t(last - row.si.begin())];
  }
  return -1;
}

}  // namespace kern
