#include "rules/confidential.h"

#include "base/lists.h"
#include "base/pattern.h"
#include "base/text.h"
#include "base/words.h"
#include "rules/own_letters.h"
#include "rules/password_names.h"
#include "rules/web_address.h"

#include <algorithm>
#include <span>

namespace vembra::rules {

namespace {
// Those whose names don't say what they are. Hosts below them belong to them.
constexpr std::string_view SITES[] = {
    // banks
    "chase.com", "wellsfargo.com", "citi.com", "capitalone.com", "pnc.com", "truist.com", "ally.com", "discover.com",
    "americanexpress.com", "synchrony.com", "navyfederal.org", "usaa.com", "chime.com", "sofi.com", "regions.com",
    "53.com", "key.com", "huntington.com", "santander.com", "rbc.com", "rbcroyalbank.com", "td.com", "bmo.com",
    "cibc.com", "desjardins.com", "barclays.co.uk", "barclays.com", "hsbc.com", "hsbc.co.uk", "natwest.com",
    "rbs.co.uk", "santander.co.uk", "nationwide.co.uk", "monzo.com", "starlingbank.com", "tsb.co.uk", "halifax.co.uk",
    "aib.ie", "n26.com", "ing.de", "ing.com", "ing.nl", "ing.be", "ing.es", "dkb.de", "comdirect.de", "consorsbank.de",
    "hypovereinsbank.de", "norisbank.de", "apobank.de", "vr.de", "targobank.de", "erstegroup.com", "george.at",
    "bawag.at", "easybank.at", "ubs.com", "credit-suisse.com", "zkb.ch", "postfinance.ch", "bcv.ch", "neon-free.ch",
    "bnpparibas.com", "bnpparibas.net", "mabanque.bnpparibas", "societegenerale.fr", "credit-agricole.fr",
    "creditmutuel.fr", "cic.fr", "lcl.fr", "caisse-epargne.fr", "boursorama.com", "boursobank.com", "fortuneo.fr",
    "bbva.com", "bbva.es", "caixabank.es", "santander.es", "unicredit.it", "unicredit.eu", "intesasanpaolo.com",
    "fineco.it", "poste.it", "bpm.it", "mps.it", "cgd.pt", "millenniumbcp.pt", "novobanco.pt", "abnamro.nl", "bunq.com",
    "asnbank.nl", "kbc.be", "belfius.be", "argenta.be", "danskebank.dk", "nordea.com", "nordea.fi", "nordea.se",
    "nordea.dk", "seb.se", "handelsbanken.se", "swedbank.se", "dnb.no", "op.fi", "pkobp.pl", "ipko.pl", "pekao24.pl",
    "santander.pl", "csob.cz", "csas.cz", "kb.cz", "otpbank.hu", "bcr.ro", "sberbank.ru", "tinkoff.ru", "tbank.ru",
    "vtb.ru", "alfabank.ru", "isbank.com.tr", "garantibbva.com.tr", "akbank.com", "itau.com.br", "bradesco.com.br",
    "nubank.com.br", "caixa.gov.br", "bb.com.br", "santander.com.br", "commbank.com.au", "westpac.com.au", "nab.com.au",
    "anz.com.au", "anz.com", "onlinesbi.sbi", "hdfcbank.com", "axisbank.com", "kotak.com", "dbs.com", "dbs.com.sg",
    "ocbc.com", "uob.com.sg", "icbc.com.cn", "ccb.com", "abchina.com", "boc.cn", "smbc.co.jp", "mufg.jp",
    "standardbank.co.za", "fnb.co.za", "absa.co.za", "sg.fr", "bper.it", "triodos.com", "triodos.nl",
    "ceskasporitelna.cz", "fio.cz", "privat24.ua", "yapikredi.com.tr", "inter.co", "banamex.com", "shinhan.com",
    "kbstar.com", "klikbca.com", "emiratesnbd.com", "tangerine.ca", "simplii.com", "asb.co.nz", "anz.co.nz",
    // brokers, cards, payments and other people's money
    "fidelity.com", "schwab.com", "vanguard.com", "etrade.com", "robinhood.com", "interactivebrokers.com", "webull.com",
    "degiro.com", "degiro.nl", "degiro.de", "traderepublic.com", "scalable.capital", "flatex.de", "etoro.com",
    "trading212.com", "hl.co.uk", "ajbell.co.uk", "swissquote.ch", "swissquote.com", "saxobank.com", "avanza.se",
    "nordnet.se", "nordnet.no", "zerodha.com", "groww.in", "questrade.com", "wealthsimple.com", "betterment.com",
    "wealthfront.com", "coinbase.com", "binance.com", "kraken.com", "bitpanda.com", "bitstamp.net", "crypto.com",
    "gemini.com", "blockchain.com", "paypal.com", "wise.com", "revolut.com", "klarna.com", "venmo.com", "cash.app",
    "payoneer.com", "skrill.com", "alipay.com", "dashboard.stripe.com", "squareup.com", "twint.ch", "mint.intuit.com",
    "smartbroker.de", "xtb.com", "saxo.com", "tastytrade.com", "tdameritrade.com", "bitvavo.com", "bybit.com",
    "okx.com", "kucoin.com", "unicaja.es", "lansforsakringar.se", "becu.org", "kaspi.kz", "mercadopago.com",
    "mercadopago.com.ar", "mercadopago.com.br", "nbg.gr", "tradegate.de", "ynab.com", "uniswap.org", "creditkarma.com",
    "experian.com", "equifax.com", "transunion.com", "schufa.de", "elster.de",
    // patients' records, appointments and insurers
    "epic.com", "cerner.com", "athenahealth.com", "eclinicalworks.com", "simplepractice.com", "jane.app",
    "drchrono.com", "kareo.com", "tebra.com", "doxy.me", "nextgen.com", "meditech.com", "pointclickcare.com",
    "therapynotes.com", "followmyhealth.com", "healow.com", "zocdoc.com", "teladoc.com", "betterhelp.com",
    "talkspace.com", "headway.co", "kaiserpermanente.org", "kp.org", "mayoclinic.org", "aetna.com", "cigna.com",
    "uhc.com", "humana.com", "anthem.com", "optum.com", "questdiagnostics.com", "labcorp.com", "cvs.com",
    "patientaccess.com", "nhsapp.service.nhs.uk", "doctolib.de", "doctolib.fr", "doctolib.it", "jameda.de", "tk.de",
    "aok.de", "barmer.de", "dak.de", "gesund.bund.de", "ameli.fr", "monespacesante.fr", "mutuelle.fr", "doctoralia.es",
    "1177.se", "sundhed.dk", "helsenorge.no", "kanta.fi", "mijngezondheid.net", "znanylekarz.pl", "pacjent.gov.pl",
    "practo.com", "myhealthrecord.gov.au", "23andme.com", "charite.de", "helios-gesundheit.de", "vivy.com",
    "samedi.com", "samedi.de", "therapie.de", "hug.ch", "aphp.fr", "quironsalud.com", "sanitas.es", "humanitas.it",
    "luxmed.pl", "medicover.com", "medicover.pl", "enabiz.gov.tr", "emias.info", "login.nhs.uk", "nhsapp.nhs.uk",
    "myuhc.com", "goodrx.com", "portal.nhs.uk", "docmorris.de", "1mg.com", "omakanta.fi", "hims.com",
    "plannedparenthood.org", "sanitas.com", "lifelabs.com", "apollo247.com", "umcutrecht.nl"};

// Folded, as all that follows. Whole words of names of hosts. In titles they only tell what a page is about.
constexpr std::string_view PLACES[] = {"bank", "banks", "banking", "sparkasse", "volksbank", "raiffeisen",
    "raiffeisenbank", "landesbank", "bausparkasse", "banque", "banco", "banca", "banka", "banki", "bankasi",
    "bankowosc", "bankovnictvi", "pankki", "creditunion", "credit union", "caixa", "банк", "банкинг", "τραπεζα", "بنك",
    "בנק", "银行", "銀行", "은행", "ธนาคาร", "brokerage", "stockbroker", "clinic", "clinics", "klinik", "kliniken",
    "klinikum", "clinique", "clinica", "kliniek", "klinika", "klinikka", "hospital", "hospitals", "spital",
    "krankenhaus", "hopital", "ospedale", "ziekenhuis", "sygehus", "sykehus", "sjukhus", "sairaala", "szpital",
    "nemocnice", "korhaz", "hastane", "hastanesi", "больница", "клиника", "поликлиника", "νοσοκομειο", "مستشفى", "医院",
    "病院", "병원", "โรงพยาบาล", "praxis", "arztpraxis", "zahnarztpraxis", "arzt", "zahnarzt", "hausarzt",
    "psychotherapie", "psychotherapy", "krankenkasse", "krankenversicherung", "patients", "patienten", "pacientes",
    "medecin", "cabinet medical", "medico", "doctor", "dr", "ambulatorio", "huisarts", "tandarts", "lekarz"};
// With one of these it is somebody's own.
constexpr std::string_view OWN[] = {"my", "your", "log in", "login", "log on", "sign in", "welcome", "appointment",
    "appointments", "mein", "meine", "ihr", "ihre", "anmelden", "anmeldung", "einloggen", "termin", "termine", "mon",
    "mes", "votre", "vos", "connexion", "rendez-vous", "mi", "mis", "su", "sus", "acceso", "cita", "il mio", "accesso",
    "minha", "meu", "entrar", "mijn", "inloggen", "afspraak", "min side", "min sida", "min bank", "min helse",
    "min lege", "mina", "logga in", "logg inn", "log ind", "moje", "moja", "logowanie", "wizyta", "prihlaseni", "мои",
    "мой", "вход", "запись", "giris", "randevu", "ログイン", "予約", "登录", "登錄", "预约", "로그인", "예약"};
// Titles that tell it alone.
constexpr std::string_view PAGES[] = {"online banking", "online-banking", "e-banking", "internet banking", "ebanking",
    "netbanking", "onlinebanking", "homebanking", "internetbanking", "internetbanken", "internet bankieren",
    "verkkopankki", "nettbank", "netbank", "internetbank", "banque en ligne", "banqueenligne", "banca en linea",
    "wertpapierdepot", "kontostand", "kontoauszug", "umsatzanzeige", "account balance", "ihre umsatze", "mes comptes",
    "estratto conto", "extracto de cuenta", "wyciag z rachunku", "accounts overview", "depotubersicht", "mein depot",
    "hesap ozeti", "patientenportal", "patientenakte", "patient portal", "espace patient", "pacjenta", "referti",
    "fascicolo sanitario", "dossier medical", "health records", "medical records", "mychart", "powerchart", "athenanet",
    "eclinicalworks", "allscripts", "your test results", "my test results", "blood test results", "lab results",
    "laborbefund", "befund", "befunde", "blutuntersuchung", "blutwerte", "your prescription", "my prescriptions",
    "prescriptions", "therapy notes", "analyses de sang", "resultats d'analyses", "analisi del sangue",
    "resultados de analisis", "wyniki badan", "krevnich testu", "результаты анализов", "血液検査結果", "検査結果",
    "血液检查"};

// A name of a host is often one word: "commerzbank", "sparkassebremen".
constexpr std::string_view ENDINGS[] = {"bank", "banken", "banking", "banque", "sparkasse", "klinik", "klinikum",
    "clinic", "hospital", "krankenhaus", "praxis", "arzt", "creditunion"};
// Anywhere in it: "labanquepostale".
constexpr std::string_view PARTS[] = {"banque", "sparkasse", "raiffeisen", "fascicolosanitario", "patientportal",
    "patientenportal", "apotheke", "pharmacy", "pharmacie", "farmacia", "apteka"};
constexpr std::string_view BEGINNINGS[] = {"volksbank", "bank", "banc", "klinikum", "uniklinik", "mychart", "praxisdr"};
constexpr std::string_view NO_BANKS[] = {"databank", "foodbank", "powerbank", "bloodbank", "imagebank", "wordbank",
    "riverbank", "southbank", "burbank", "fairbank", "treebank", "genbank", "seedbank", "songbank", "werkbank",
    "parkbank", "gartenbank", "sitzbank", "datenbank", "datenbanken", "hobelbank", "drehbank", "eckbank", "banksy",
    "bankston", "bankrupt", "bankruptcy", "bankhead", "bankett", "bancroft"};
// Who writes about them, or programs for them.
constexpr std::string_view WORK_ABOUT_THEM[] = {"blog", "news", "magazin", "magazine", "zeitung", "journal", "wiki",
    "forum", "jobs", "karriere", "careers", "docs", "developer", "developers", "dev", "status", "jira", "gitlab",
    "github", "git", "redmine", "tracker", "issues", "help", "helpcenter"};

// In labels and in the names that pages give their fields, which are English nearly everywhere. Offices and shops ask
// for some of them, too.
constexpr std::string_view FIELDS_OF_MONEY[] = {"cardnumber", "card number", "card_number", "card-number", "cc-number",
    "ccnumber", "cc_number", "creditcard", "credit card", "credit-card", "credit_card", "cvv", "cvc", "cc-csc",
    "security code", "iban", "bic/swift", "sort code", "sortcode", "routing number", "routingnumber", "account number",
    "accountnumber", "account_number", "account-number", "kontonummer", "bankleitzahl", "kartennummer", "prufziffer",
    "pruefziffer", "numero de carte", "numero de compte", "cryptogramme", "numero de tarjeta", "numero de cuenta",
    "numero della carta", "numero di carta", "codice di sicurezza", "numero do cartao", "kaartnummer", "rekeningnummer",
    "kortnummer", "kortin numero", "tilinumero", "numer karty", "numer konta", "cislo karty", "cislo uctu",
    "kart numarasi", "номер карты", "номер счета", "卡号", "カード番号", "口座番号", "카드 번호", "계좌번호",
    "insurance number", "insurancenumber", "numero de securite sociale", "codice fiscale"};
constexpr std::string_view FIELDS_OF_HEALTH[] = {"patientid", "patient id", "patient_id", "patient-id", "patient name",
    "patientname", "patient's", "medical record number", "versichertennummer", "krankenkasse", "diagnosis", "diagnose",
    "medication", "medikamente", "symptoms", "symptome"};

constexpr std::string_view FIELDS_OF_SECRETS[] = {"credential", "mnemonic", "seed phrase", "seedphrase", "seed-phrase",
    "seed_phrase", "recovery", "private key", "private-key", "privatekey", "private_key", "secret", "api key",
    "api-key", "api_key", "apikey", "access token",
    // what opens an account again, or a wallet
    "wiederherstellung", "sicherungscode", "recuperation", "recuperacion", "recuperacao", "recupero", "herstelcode",
    "herstelzin", "aterstallning", "gjenoppretting", "gendannelse", "palautus", "odzyskiwani", "obnoven", "helyreallit",
    "kurtarma", "восстановлен", "відновлен", "ανακτησ", "恢复", "恢復", "助记词", "復元", "リカバリー", "복구",
    "frase semilla", "phrase de recup", "merkworte", "backup code", "private phrase"};

bool is_site_of_list(std::string_view host)
{
    return std::ranges::any_of(SITES, [&](std::string_view site) { return is_host_or_below(host, site); });
}

bool holds_any(std::string_view folded, std::span<std::string_view const> words)
{
    return std::ranges::any_of(words, [&](std::string_view word) {
        return text::holds_words(folded, text::is_ascii(word) ? word : text::folded(word));
    });
}

bool says_what_it_is(std::string_view host)
{
    std::string const name = text::folded(host);
    if (holds_any(name, WORK_ABOUT_THEM))
        return false;
    return holds_any(name, PLACES) || holds_any(name, PAGES)
        || std::ranges::any_of(text::alphanumeric_runs(name), [](std::string_view part) {
               return !is_one_of(part, NO_BANKS)
                   && (text::ends_with_any(part, ENDINGS) || text::starts_with_any(part, BEGINNINGS)
                       || text::contains_any(part, PARTS));
           });
}

// Whoever writes programs for banks and clinics sees their words all day.
bool is_work_on_programs(std::string_view address)
{
    static Pattern const WORK("(?i)^[a-z]+://(?:localhost|127\\.[\\d.]+):\\d"
                              "|/(?:blob|tree|issues?|browse|pull|merge_requests|wiki|docs?|api)/");
    return WORK.found_in(address);
}
} // namespace

bool is_patients_address(std::string_view address)
{
    static Pattern const PATIENT(
        "(?i)/(?:patient|pacient|pazient|pasient|patsient|encounter)[a-z]*/[\\w-]*\\d|/patient_file/"
        "|[?&](?:patient_?id|mrn)=\\w*\\d");
    return PATIENT.found_in(address);
}

bool is_money_or_health_site(std::string_view address)
{
    return std::ranges::any_of(hosts_shown_by(address),
        [](std::string const& host) { return is_site_of_list(host) || says_what_it_is(host); });
}

bool is_confidential_page(std::string_view address, std::string_view title)
{
    std::string const shown = text::folded(title);
    bool const seems_so =
        holds_any(shown, PAGES) || (holds_any(shown, PLACES) && holds_any(shown, OWN)) || is_patients_address(address);
    return (seems_so && !is_work_on_programs(address)) || is_money_or_health_site(address);
}

bool is_confidential_page(std::string_view address, std::string_view title, std::string_view text)
{
    if (is_confidential_page(address, title))
        return true;
    return address.empty() || is_mail_page(address) ? shows_private_letter(address, title, text)
                                                    : shows_money_or_health_of_somebody(address, title, text);
}

void tell_place_only(std::string& title, std::string& address)
{
    title = url_host(address).value_or("");
    address.resize(std::min(address.size(), address.find('/', address.find("://") + 3)));
}

bool asks_for_money(std::string_view field)
{
    return text::contains_any(text::folded(field), FIELDS_OF_MONEY);
}

bool asks_for_health(std::string_view field)
{
    return text::contains_any(text::folded(field), FIELDS_OF_HEALTH);
}

bool asks_for_secrets(std::string_view field)
{
    return text::contains_any(text::lower(field), PASSWORD_NAMES)
        || text::contains_any(text::folded(field), FIELDS_OF_SECRETS);
}

} // namespace vembra::rules
