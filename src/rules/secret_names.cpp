#include "rules/secret_names.h"

#include "base/lists.h"
#include "base/text.h"
#include "rules/character_set.h"
#include "rules/password_names.h"

#include <vector>

namespace vembra::rules {

using Kind = SecretKind;

// clang-format off
static constexpr struct {
    Kind kind;
    Within within;
    std::string_view words;
} GROUPS[] = {
    {Kind::Password, Within::Words,
        "codewort|κλειδάριθμ|losungswort|pass phrase|pass-phrase|nenosiri|šifr|رمز وای فای|رمز وای‌فای|parola d'ordine|parola d’ordine|security word|pasword|passwrd|pswd|paswoord|paswort|passwrt|psswd|pssword|passwod|kenwort|pass word|pass-wort"},
    {Kind::Pass, Within::Words, "🔑|🔐|🗝"},
    {Kind::Password, Within::Names, "sandi|pwd|psw|psk|mdp|ww|p/w|passw0rd|passw0rt|пасс"},
    {Kind::Password, Within::Ends, "pw|パス"},
    {Kind::Password, Within::Words, // of networks
        "wpa key|wpa2 key|wpa3 key|wep key|wifi key|wi-fi key|wifi-key|wlan key|network key|router key|wifi code|"
        "wifi-code|wlan-code|code wifi|code wi-fi|code du wifi|รหัส wifi|รหัสไวไฟ|netzwerkschlüssel|wlan-schlüssel|wifi-schlüssel|netwerksleutel|clé wifi|"
        "clé wi-fi|clé wep|clé wpa|isakmp key|pre-shared-key|preshared key|presharedkey|preshared_key|_authtok|wifi pass|wi-fi pass|wlan pass"},
    {Kind::Pass, Within::Names, "pass|wpa|wpa2|wpa3|clave|parole|passe|storepass|keypass|destpass|srcpass|upw|opw|passin|passout"},
    {Kind::Secret, Within::Words,
        "secret|token|jeton|credential|secretkey|secret_key|secret-key|aws_secret|apikey|api key|api-key|api_key|accesskey|access key|access-key|access_key|privatekey|"
        "private key|private-key|private_key|authkey|auth-key|auth_key|encryptionkey|encryption-key|encryption_key|"
        "sessionid|session_id|signingkey|signing-key|signing_key|sharedkey|shared-key|shared_key|masterkey|master-key|master_key"},
    {Kind::Key, Within::Words, "key|schlüssel|sleutel|nyckel|klucz|klíč|ключ|клуч|kulcs|anahtar|nøkkel|nøgle|κλειδί|מפתח|مفتاح|cheie|avain|密钥|密鑰|キー"},
    {Kind::Key, Within::Names, "totp|2fa|clé|chiave|chave|auth|키"},
    {Kind::Signature, Within::Names, "sig|signature|session_key"},
    {Kind::Codes, Within::Words,
        "recovery key|recovery code|recovery-key|recovery-code|recovery_code|backup key|backup code|backup-code|"
        "rescue code|emergency code|emergency key|setup key|setup code|reset code|authenticator key|secret key|"
        "restore key|filevault|bitlocker|2fa backup|2fa secret|totp secret|otp secret|2fa key|totp key|wiederherstellungscode|"
        "wiederherstellungsschlüssel|sicherungscode|notfallcode|einmalcode|codes de secours|code de secours|"
        "codes de récupération|código de recuperación|códigos de recuperación|códigos de recuperação|"
        "código de recuperação|códigos de respaldo|codici di recupero|codice di recupero|herstelsleutel|herstelcode"},
    {Kind::Phrase, Within::Words,
        "seed|phrase|mnemoni|wallet| words|frase|wörter|worte|semilla|semente|palabras|palavras|parole di|parole del|mots de|"
        "slov|słów|слов|фраз|кошел|助记词|助記詞|恢复短语|復元フレーズ|シード|ニーモニック|フレーズ|니모닉|시드|복구 구문"},
    {Kind::Pin, Within::Names, "security code|pin|পিন|पिन|пин|пин-код|пинкод|puk|пук|tan|otp|cvv|cvc|cvv2|cvc2|pin1|pin2|puk1|puk2"},
    {Kind::Code, Within::Words,
        "门禁码|门码|开门码|开锁码|取货码|tunnusluku|code|kode|koodi|código|codigo|codice|codul|kódja|kódot|कोड|コード|코드|كود|pincode|pin-code|geheimzahl|"
        "รหัส|رمز|暗証番号|验证码|驗證碼|校验码|动态码|取件码|提取码|認証コード|인증번호|steam guard|kombination|combination|kombinasjon|kombinasjonen|kombinationen|kombinatie|combinaison|combinación|combinação|combinazione|kombinace|kombinacij|kombinacj|kombináci|комбинац|комбінац|"
        "opens with|öffnet mit|s'ouvre avec|s’ouvre avec|se abre con|si apre con|abre com|deschide cu|åbnes med|åpnes med|"
        "öppnas med|gaat open met|cod de|cod la|cod interfon|cod poart|cod alarm|schlüsselsafe|schlüsselkasten|alarmanlage|schlüsselbox|nøkkelboks|nøgleboks|nyckelbox|schlüsseltresor|keysafe|key safe|key box|"
        "zahlenschloss|entsperren|entsperrt"},
    {Kind::Code, Within::Ends, "kod|kood|kód|cód|код|קוד|schloss|cijferslot|hangslot"},
    {Kind::Code, Within::Names,
        "kodu|koden|kodunuz|коду|коды|codul|mã|kods|kodas|kodą|unlock|unlocks|alarm|alarme|alarma|allarme|lock|lockbox|toilet|safe|sejf|tresor|cofre|candado|cadeado|"
        "cadenas|lucchetto|padlock|combo|enter|keypad|door|gate|garage|tür|haustür|hoftor|gartentor|portail|portone|cancello|digicode|domofon|domofonu|videofon|interphone|interfon|intercom|citofono|домофон"},
    {Kind::SignIn, Within::Words,
        "sign in|sign-in|signing in|log in|logging in|logged in|locked out|reset|einloggen|eingeloggt|anmelden|ausgesperrt|zurückgesetzt|"
        "me connecter|connexion|réinitialis|iniciar sesión|restablec|entrar na conta|redefini|accedere|reimposta|inloggen|"
        "logga in|logge ind|logge inn|kirjautu|zalogować|zresetow|přihlásit|prihlásiť|bejelentkez|autentific|giriş yap|"
        "войти|зайти|сбросил|увійти|σύνδεση|đăng nhập|登录|登入|ログイン|로그인|inlogg|innlogg|přihlás|prihlás|loguj|logow|accedi|accéder|entrar no|entrar al|entrar en|вход в|נכנסים|כניסה ל|"
        "تسجيل الدخول"},
    {Kind::Account, Within::Names,
        "compte|cuenta|conta|contul|cont|rekening|účet|účtu|fiók|fiókba|hesap|hesabı|аккаунт|аккаунта|λογαριασμό|κωδικό|tài khoản|アカウント|계정|"
        "חשבון|حساب|computer|laptop|notebook|pc|rechner|ordinateur|ordi|ordenador|portátil|computador|počítač|komputer|dator|datorn|"
        "компьютер|ноутбук|modem|portal|dropbox|spotify|paypal|amazon|zoom|canva|onlinebanking|posta|messagerie|webmail|facebook|instagram"},
    {Kind::Lock, Within::Words,
        "déverrouill|hänglås|hengelås|hængelås|entsperr|sblocc|desbloque|odblok|разблок|ontgrendel|låses op|låses upp|låser op|caja fuerte|caixa forte|két sắt|larm|burglar|antifurto|voicemail|tastierino|hälyti|hälyty|сигнализац|замок|замк|сейф|sef za|trezor|kluis|coffre|cassaforte|συναγερμ|χρηματοκιβ|κλειδαρ|riasztó|zámek|zámk|zámok|zamek|zamk|kłódk|lakat|kilit|fietsslot|sykkellås|cykellås|talnalás|lukko|portone|portail|portão|bankomat|bancomat|bankkort|kreditkort|carte bleue|carte bancaire|tarjeta|cartão|debit card|credit card|kreditkarte|girocard|карт|قفل|בנעול|מנעול|שער|רמז|khóa|gembok|ล็อก|保险箱|门锁|门禁|ประตู|ตู้เซฟ|도어|현관|玄関|金庫|鍵|금고|도어락"},
    {Kind::Lock, Within::Names,
        "zárja|atea|dør|døra|døren|dörren|dörr|deur|türe|porte|porta|puerta|porten|ovi|oven|drzwi|dveře|dveří|dvere|ajtó|ajtót|uşă|ușa|ușii|kapı|kapının|двери|дверь|врата|вратата|πόρτα|πόρτας|الباب|דלת|הדלת|cửa|pintu|durys|durų|durvis|uks|ukse|vrata|dyr|hurð|hurðin|entrance|portail|portón|portao|portão|brama|bramy|furtka|furtki|brána|brány|kapu|poartă|poarta|porții|ворота|ворот|калитка|калитки|البوابة|השער|cổng|pagar|gerbang|coffre|kluis|kassaskåp|pengeskab|safen|kassakaappi|széf|seif|kasa|الخزنة|כספת|brankas|إنذار|אזעקה|alarmu|alarmi|alarmen|handy|telefon|teléfono|téléphone|telefono|telefone|mobil|móvil|puhelin|телефон|телефона|τηλέφωνο|هاتف|טלפון|ponsel|phone|ipad|tablet|tableta|tablette|bankkarte|pinpas|kort|kortet|kortti|karta|karty|kártya|cardul|kartın|карта|карты|κάρτα|بطاقة|كارت|כרטיס|thẻ|kartu|locker|spind|taquilla|casier|armadietto|kluisje|skap|skåp|skab|lokero|szafka|skříňka|шкафчик"},
    {Kind::Answer, Within::Words,
        "réponse secrète|respuesta secreta|resposta secreta|risposta segreta|geheime antwoord|sicherheitsantwort|sicherheitsfrage|maiden name|first pet|first school|first car|grew up|city of birth|favourite teacher|favorite teacher|mädchenname|geburtsname|"
        "haustier|erste schule|jeune fille|premier animal|première école|soltera|solteira|primera mascota|primeiro animal|"
        "da nubile|primo animale|meisjesnaam|eerste huisdier|flicknamn|första husdjur|pigenavn|pikenavn|tyttönimi|panieńskie|"
        "rodné příjmení|kızlık soyad|девичья фамилия|кличка|security answer|secret answer|旧姓"},
    {Kind::Question, Within::Words,
        "réponse secrète|respuesta secreta|resposta secreta|risposta segreta|geheime antwoord|sicherheitsantwort|security q|security answer|secret question|secret answer|sicherheitsfrage|geheimfrage|question secrète|question de sécurité|"
        "pregunta de seguridad|pregunta secreta|pergunta de segurança|pergunta secreta|domanda di sicurezza|domanda segreta|"
        "beveiligingsvraag|säkerhetsfråg|sikkerhedsspørgsmål|sikkerhetsspørsmål|turvakysymy|pytanie bezpieczeństwa|"
        "pytanie pomocnicze|bezpečnostní otázk|kontrolní otázk|biztonsági kérdés|întrebare de securitate|güvenlik sorusu|"
        "контрольный вопрос|секретный вопрос|密保|安全问题|秘密の質問|보안 질문"},
    {Kind::Login, Within::Words,
        "와이파이|вай-фай|вайфай|واي فاي|ไวไฟ|ワイファイ|login|log-in|log in as|sign in as|log in with|sign in with|wifi|wi-fi|wlan|router|zugangsdaten|anmeldedaten|identifiant|credenciales|credenziali|fritzbox|"
        "benutzer|username|user name|usuario|utente|gebruiker|brugernavn|användar|логин|用户名|账号|ユーザー|아이디|@"},
    {Kind::Login, Within::Names,
        "user|cred|creds|admin|root|guest|gast|account|konto|server|vpn|nas|ftp|ssh|mail|email|gmail|e-mail|icloud|netflix|"
        "apple id|network"},
};
// clang-format on

bool is_public_code(std::string_view word)
{
    static WordFilter const filter(PUBLIC_CODES);
    return filter.may_have(word) && is_one_of(text::lower(word), PUBLIC_CODES);
}

std::span<SecretName const> secret_names()
{
    static std::vector<SecretName> const& names = *new std::vector<SecretName>([] {
        std::vector<SecretName> result;
        for (std::string_view const name : PASSWORD_NAMES)
            result.push_back({name, Kind::Password, Within::Words});
        for (auto const& group : GROUPS) {
            for (std::string_view const word : text::split(group.words, "|"))
                result.push_back({word, group.kind, group.within});
        }
        return result;
    }());
    return names;
}

} // namespace vembra::rules
