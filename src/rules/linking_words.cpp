#include "rules/linking_words.h"

#include "base/text.h"
#include "rules/character_set.h"

#include <ranges>
#include <unordered_map>

namespace vembra::rules {

static constexpr struct {
    WordKind kind;
    std::string_view words;
} GROUPS[] = {
    {SAYS_IS,
        "heter|heet|heißt|hedder|llama|chiama|זה|là|is|ist|lautet|este|është|wäre|sei|est|c'est|es|è|é|e|er|är|on|jest|"
        "je|је|это|е|є|είναι|adalah|là|は|是|为|"
        "는|은|"
        "です|was|war|var|הוא|هي|هو|siendo|it's|yw|ydy|ni|ay|yra|ir|են|է|არის|হল|হলো|era|était|fue|cest"},
    {SAYS_STILL,
        "so|also|donc|quindi|dus|tedy|czyli|giờ|الان|الآن|עכשיו|sada|zdaj|teď|teraz|most|acum|şimdi|τώρα|сега|এখন|अब|"
        "still|now|noch|jetzt|nun|wieder|nu|"
        "nå|stadig|nog|encore|toujours|maintenant|ahora|sigue|agora|adesso|"
        "ora|"
        "ancora|teraz|nadal|теперь|сейчас|тепер"},
    {SAYS_OF,
        "sur|sobre|su|op|på|an|am|di|des|dei|delle|dla|pro|pre|za|of|for|to|on|von|vom|für|fürs|zu|zum|zur|der|ins|"
        "pour|de|du|del|della|al|para|"
        "per|do|od|da|voor|van|till|til|"
        "na|k|ke|för|от|для|від|до|за|της|του|για|untuk|ng|în"},
    {IS_ANSWER, "value|default|val|wert|content"},
    {SAYS_TRY,
        "try|versuch|versuche|probier|essaie|essayez|prueba|prova|tente|probeer|prøv|testa|kokeile|spróbuj|zkus|"
        "incearca|încearcă|dene|попробуй|спробуй|δοκίμασε"},
    {SAYS_TYPE,
        "intoetsen|sakatu|eintippen|набираете|набирай|beütöd|tuşlayın|put|pon|pone|ponle|mete|metti|zet|sett|sätt|"
        "laita|поставь|composer|saisir|entrer|marcar|pulsar|introducir|digitar|inserire|invoeren|wpisać|zadat|ввести|"
        "набрать|enter|type|press|dial|punch|tap|push|tippe|tippen|eingeben|gib|drück|drücke|drücken|wähle|tape|"
        "tapez|taper|compose|composez|marca|marque|pulsa|teclea|introduce|digite|digita|digitare|premi|premere|"
        "componi|toets|toetsen|tik|druk|tast|indtast|taste|slå|skriv|tryck|näppäile|paina|naciśnij|wpisz|wciśnij|"
        "zadej|zadejte|stiskni|naťukej|zadaj|stlač|üsd|írd|nyomd|apasă|tastează|introdu|tuşla|gir|bas|набери|"
        "наберите|введи|введите|нажми|нажмите|введіть|натисни|въведи|πάτα|πατήστε|πληκτρολόγησε|اضغط|أدخل|הקש|הקישי|"
        "tekan|masukkan|ketik|gõ|nhấn|nhập|bấm|กด|ใส่|按|输入|輸入|押して|누르고|누르세요"},
    {GOES_ON,
        "sur|on|an|am|på|sul|sulla|op|است|है|করে|ہے|olarak|to|then|and|zum|zur|und|pour|et|para|y|per|e|a|i|so|within|"
        "binnen|innerhalb|innen|but|"
        "because|until|auf|damit|"
        "aber|og|och|ja|ve|и|та|है|en|ac|agus|eta|ond|dan|at|și|si|ir|un|és|mert|aby|potom|als|dann|danach|daarna|puis|"
        "ensuite|luego|después|poi|depois|seguido|followed|gefolgt|suivi"},
    {SAYS_THEN,
        "then|followed|dann|danach|gefolgt|puis|ensuite|suivi|luego|después|seguido|depois|poi|dopo|dan|daarna|så|"
        "sedan|"
        "derefter|deretter|sitten|potem|pak|potom|apoi|aztán|majd|sonra|затем|потом|потім|после|μετά|ثم|ואז|lalu|rồi|"
        "แล้ว|然后"},
    {SAYS_WITH, "with|mit|avec|con|com|med|met|cu|kodem|koodilla|ile"},
    {AS_BEFORE, "still|noch|nog|encore|toujours|ancora|stadig"},
};

uint16_t kind_of_word(std::string_view word)
{
    static auto const& kinds = *new std::unordered_map<std::string_view, uint16_t>([] {
        std::unordered_map<std::string_view, uint16_t> result;
        for (auto const& group : GROUPS) {
            for (std::string_view const known : text::split(group.words, "|"))
                result[known] |= group.kind;
        }
        return result;
    }());
    static WordFilter const filter(std::views::keys(kinds));
    if (!filter.may_have(word))
        return NONE;
    auto const known = kinds.find(text::lower(word));
    return known == kinds.end() ? uint16_t(NONE) : known->second;
}

} // namespace vembra::rules
