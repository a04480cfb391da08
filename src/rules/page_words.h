#pragma once

#include <string_view>

// What pages say, in many languages, for own_affairs.cpp. Words stand there as they begin; one with "_" behind it ends
// there, too.
namespace vembra::rules::page_words {

// clang-format off
// What a page offers to whoever is signed in.
inline constexpr std::string_view LOG_OUT =
    "log out|logout|log-out|log off|logoff|sign out|signout|sign off|sign and lock|abmelden|ausloggen|déconnexion"
    "|se déconnecter|me déconnecter|cerrar sesión|cerrar la sesión|salir|desconectar|desconectarse|tancar sessió"
    "|tancar la sessió|tanca la sessió|surt|pechar sesión|saioa itxi|irten|sair|terminar sessão|encerrar sessão|esci"
    "|disconnetti|disconnettiti|uitloggen|afmelden|log ud|log af|logg ut|logg av|logga ut|logga av|kirjaudu ulos"
    "|skrá út|útskráning|wyloguj|wyloguj się|odhlásit|odhlásit se|odhlásiť|odhlásiť sa|odhlášení|odhlásenie"
    "|kijelentkezés|kilépés|deconectare|delogare|ieșire|çıkış|çıkış yap|güvenli çıkış|oturumu kapat|выход|выйти|вихід"
    "|вийти|выхад|выйсці|изход|излез|odjava|odjavi se|одјава|одјави се|αποσύνδεση|έξοδος|atsijungti|iziet|izrakstīties"
    "|logi välja|välju|تسجيل الخروج|تسجيل خروج|خروج|התנתק|התנתקות|יציאה|लॉग आउट|लॉगआउट|लॉग आउट करें|साइन आउट|লগ আউট"
    "|লগআউট|வெளியேறு|ออกจากระบบ|đăng xuất|thoát|keluar|log keluar|mag-log out|ondoka|გასვლა|ելք|шығу|退出|退出登录"
    "|退出登錄|安全退出|登出|注销|註銷|ログアウト|サインアウト|로그아웃";
// And to everybody else.
inline constexpr std::string_view LOG_IN =
    "log in|login|log-in|sign in|sign up|register|create account|join now|subscribe|subscribe by mail|anmelden"
    "|einloggen|registrieren|abonnieren|abo|connexion|se connecter|s'inscrire|s'abonner|iniciar sesión|acceder"
    "|registrarse|suscribirse|suscríbete|entrar|iniciar sessão|assine|accedi|entra|registrati|abbonati|inloggen"
    "|aanmelden|abonneren|log ind|abonner|bli abonnent|logg inn|logga in|prenumerera|bli medlem|kirjaudu"
    "|kirjaudu sisään|tilaa|zaloguj|zaloguj się|přihlásit|přihlásit se|prihlásiť|prihlásiť sa|bejelentkezés|belépés"
    "|autentificare|abonare|giriş|giriş yap|üye ol|вход|войти|подписаться|увійти|вхід|prijava|σύνδεση|είσοδος"
    "|prisijungti|ieiet|logi sisse|تسجيل الدخول|ورود|התחברות|כניסה|लॉग इन|लॉगिन|เข้าสู่ระบบ|đăng nhập|masuk|daftar|登录"
    "|登錄|登入|注册|ログイン|会員登録|로그인|회원가입";
inline constexpr std::string_view GREETINGS =
    "hi|hello|hey|hej|hei|hola|olá|ola|ciao|salut|bonjour|bonsoir|hallo|moin|guten tag|guten morgen|guten abend"
    "|god dag|goddag|ahoj|dobrý den|dobrý deň|cześć|witaj|dzień dobry|merhaba|hoş geldiniz|szia|üdvözöljük|bună"
    "|bună ziua|bun venit|привет|здравствуйте|добрый день|добро пожаловать|вітаємо|добрий день|γεια σου|καλώς ήρθατε"
    "|καλωσήρθες|zdravo|pozdrav|dobrodošli|sveiki|labas|tere|مرحباً|مرحبا|أهلاً|שלום|नमस्ते|สวัสดี|xin chào|halo|jambo"
    "|kia ora|welcome|welcome back|willkommen|willkommen zurück|bienvenue|bienvenido|bienvenida|bem-vindo|bem-vinda"
    "|benvenuto|benvenuta|welkom|velkommen|välkommen|tervetuloa|vitajte|vítejte|good morning|good afternoon"
    "|good evening|logged in as|signed in as|inloggad som|angemeldet als";
// In titles.
inline constexpr std::string_view MINE =
    "my|mein|meine|mon|ma|mes|mi|mis|meu|meus|minha|minhas|il mio|la mia|i miei|le mie|els meus|mijn|min|mine|mina"
    "|mitt|minu|moj|moja|moje|moji|mój|můj|mano|mans|mana|manas|mani|oma|omat|benim|мои|мой|моя|моё|мое|мої|мій|μου"
    "|שלי|मेरी|मेरा|मेरे|saya|your|dein|deine|ihr|ihre|votre|vos|tu|tus|seu|sua|jouw|uw|din|dit|ditt|dina|dine|twój|twoje"
    "|twoja|váš|vaše";
inline constexpr std::string_view BALANCES =
    "balance|available|kontostand|saldo|guthaben|verfügbar|solde|disponible|disponibles|disponibile|disponível"
    "|liquidités|beschikbaar|til rådighed|disponibelt|tillgängligt|käytettävissä|dostępne|środki|zůstatek|zostatok"
    "|k dispozici|egyenleg|sold|bakiye|kullanılabilir|raspoloživo|stanje|остаток|баланс|доступно|залишок|салдо"
    "|наличност|υπόλοιπο|likutis|atlikums|pieejams|jääk|الرصيد|رصيد|יתרה|موجودی|शेष|ยอดเงิน|คงเหลือ|số dư|余额|餘額|可用"
    "|残高|잔액|잔고|总资产|總資產";
// What people have at banks, insurers and offices.
inline constexpr std::string_view MONEY_OF_PEOPLE =
    "current account|checking|savings|girokonto|tagesgeld|sparkonto|privatkonto|compte courant|livret|cuenta corriente"
    "|cuenta nómina|cuenta de ahorro|conto corrente|conta corrente|poupança|betaalrekening|spaarrekening|opsparing"
    "|lønkonto|sparekonto|brukskonto|käyttötili|säästötili|rachunek|běžný účet|bežný účet|tekući račun|folyószámla"
    "|cont curent|vadesiz|vadeli|norēķinu|текущ|накопительн|вклад_|депозит|поточний рахунок|разплащателн|τρεχούμ"
    "|ταμιευτηρ|الحساب الجاري|التوفير|עובר ושב|बचत|ออมทรัพย์|tiết kiệm|tabungan|活期|定期|储蓄|普通預金|口座|입출금|예금"
    "|적금|통장|계좌|loan_|loans_|mortgage|principal_|apr_|darlehen|baufinanz|prêt_|préstamo|hipotec|hypothee|hypothek"
    "|mutuo|lening|bolån|laina_|kredyt|úvěr|úver|hitel_|kredi_|кредит|ипотек|іпотек|δάνειο|قرض|贷款|ローン|대출"
    "|pension|rente_|retraite|eläke|emerytur|důchod|dôchod|nyugdíj|emeklilik|пенси|пенсі|σύνταξ|معاش|年金|연금|养老"
    "|insurance|insured|policy_|policies|premium_|deductible|versicherung|haftpflicht|assurance|seguro_|póliza"
    "|assicurazion|polizza|verzekering|forsikring|försäkring|vakuutus|ubezpieczen|polisa|polisy|pojist|poisten"
    "|biztosít|asigurar|sigorta|страхов|полис_|поліс_|ασφάλ|تأمين|ביטוח|बीमा|ประกัน|bảo hiểm|保险|保單|保険|보험"
    "|portfolio|depot|holdings|positions_|portefeuille|cartera|portafoglio|aktier|osakke|portfel_|portföy|портфель"
    "|持仓|持有|保有|etf_|btc_|bitcoin|비트코인|биткоин|біткоїн|比特币|보유자산|자산_|assets_|conto titoli|depósito"
    "|income tax|tax payable|tax refund|tax return|refund_|einkommensteuer|steuernummer|impôt sur|prélèvement|impuesto"
    "|irpf|imposte|belastingdienst|aangifte|årsopgørelse|skattemelding|deklaration|verotus|podatek doch|daň z příjm"
    "|impozit pe|vergi|налогов|φορολογ|確定申告|个税|credit card|debit card|kreditkarte|carte bancaire"
    "|tarjeta de crédito|carta di credito|credit limit|credit score|utilisation|utilization|minimum payment|кредитн"
    "|信用卡|カード利用|신용카드|benefit_|benefits_|sykepenger|arbeitslosengeld|bürgergeld|prestación|allocation"
    "|uitkering|dagpenge|zasiłek|dávk|unemployment|payslip|lohnzettel|gehaltsabrechnung|bulletin de paie|loonstrook"
    "|lønseddel|lønnsslipp|lönespec|spoření|sporenie|oszczędn|megtakarít|economii_|birikim|сбережен|заощаджен"
    "|αποταμίευ|štednj|спестяв|santaup|uzkrājum|säästö|säästu|spaargeld|épargne|ahorro|risparmi|půjčk|pôžičk|pożyczk"
    "|kölcsön|împrumut|займ|позик|posojil|zajam|paskol|aizdevum|laen_|lån_|lånet|låne_|lainat|emprunt|empréstimo"
    "|prestito|pensioen|depå|værdipapir|värdepapper|verdipapir|akcie_|akcje_|aktien|acciones|ações|azioni|aandelen"
    "|részvény|acțiuni|hisse|акции_|акції_|μετοχ|fund_|funds_|fonds_|fondos|fondi_|fundusz|фонд|investment|investering"
    "|inversion|investiment|vermögen|patrimoine|patrimonio|patrimônio|net worth|fond_|fondet|pensjon|pensija|pensij"
    "|sparing_|sparen_|polis_|eigen risico|налог|податк|данък|порез|porez|podatek|podatk|daň_|daně_|adó_|adóm|impôts"
    "|impuestos|impostos|skatten|skatteår|mokesč|nodokļ|belasting|verot|φόρο|ضرائب|מס_|कर_|ภาษี|thuế|pajak|纳税|税金"
    "|세금|formue|kredit|mirovin|pokojnin|draudim|apdrošin|kindlustus|osiguran|zavarov|осигур|застрах|borrowed"
    "|to repay|zu zahlen|dluh|dług_|długi|dolg_|skola_|võlg|parād|долг_|борг_|χρέος|borç|rate fällig|raten_"
    "|ratenzahlung|offener betrag|overdrawn|overdraft|owes you|universal credit|krankengeld|sick pay|parental"
    "|elterngeld|kindergeld|wohngeld|rückzahlung|instalment|installment|rata_|raty_|splátk|részlet|owed|you owe";
inline constexpr std::string_view MOVING_MONEY =
    "transfer|überweisung|virement|transferenc|transferir|bonifico|overboek|overførsel|overføring|överföring"
    "|tilisiirto|siirto|przelew|převod|prevod|utalás|virament|havale|перевод|переказ|μεταφορά|تحويل|העבר|भुगतान|โอน"
    "|chuyển khoản|转账|轉賬|振込|이체|payment|zahlungen|paiement|pago|pagamento|betaling|betalning|maksu|płatnoś"
    "|platb|fizetés|plăți|ödeme|платеж|платіж|πληρωμ|دفع|支付|支払|결제|withdraw|deposit_|dispute|statement"
    "|kontoauszug|umsätze|relevé|movimientos|extrato|movimenti|kontoutdrag|tiliote|wyciąg|výpis|kivonat|ekstre"
    "|hareketler|выписк|операци|виписк|κινήσεις|كشف|明細|明细|거래내역|buy_|sell_|kaufen|verkaufen|acheter|vendre|买入"
    "|卖出|赎回|定投";
// What comes in and goes out of nearly everybody's account.
inline constexpr std::string_view EVERYDAY_BOOKINGS =
    "salary|payroll|wage_|wages_|paycheck|gehalt|lohn_|besoldung|salaire|nómina|salario|stipendio|salário|loon_"
    "|salaris|løn_|lønn_|lön_|laun_|palkka|palk_|alga_|atlygin|wypłata|wynagrodz|mzda|výplata|plat_|plaća|plata_"
    "|fizetés|munkabér|salariu|maaş|зарплат|заработ|заплата|μισθο|راتب|حقوق|משכורת|वेतन|เงินเดือน|lương|gaji|工资|薪|給与"
    "|給料|급여|월급|groceries|supermarket|lidl|aldi|rewe|rent_|miete_|loyer|alquiler|affitto|aluguel|huur_|husleje"
    "|hyra_|vuokra|czynsz|nájem|家賃|월세|房租";
inline constexpr std::string_view PATIENTS =
    "patient_|patients_|patientin|patienten|patsien|pasien_|pasient|pacien|pazient|potila|beteg_|hasta_|hastalar"
    "|пациент|пацієнт|пацыент|ασθεν|患者|病人|환자|مريض|بیمار|מטופל|חולה|मरीज|रोगी|রোগী|ผู้ป่วย|คนไข้|bệnh nhân|resident_"
    "|residents_|assistito|bewohner";
inline constexpr std::string_view FINDINGS =
    "血糖|血压|血圧|혈당|혈압|diagno|διάγνω|диагно|діагно|дыягн|诊断|診断|진단|تشخيص|تشخیص|אבחנה|निदान|วินิจฉัย|chẩn đoán"
    "|dx_|tanı_|anamnes|symptom|simptom|síntom|sintom|objaw|příznak|tünet|belirti|симптом|σύμπτωμ|症状|증상|أعراض"
    "|علائم|תסמינ|लक्षण|อาการ|triệu chứng|gejala|keluhan|beschwerden|klachten|complaint|testergebnis|befund|findings"
    "|lelet|referto|referti|badani|wyniki bad|vyšetř|vyšetr|vizsgálat|lab_|labs_|labor_|laborwert|lab result"
    "|test result|blood test|blood group|blood type|blood pressure|blood sugar|analiz|analyses de sang|analyses méd"
    "|análisis|analisi_|análises|анализ|аналіз|изследван|εξετάσ|tahlil|tetkik|tyrim|tutkimus|koetulos|prøvesvar"
    "|provsvar|provtagning|заключени|обследован|дослідження|检查|化验|検査|검사|فحص|تحاليل|آزمایش|בדיקות|जांच|जाँच|ตรวจ"
    "|xét nghiệm|pemeriksaan|x-ray|röntgen|ultraso|ultralyd|ultraljud|ecograf|échograph|ekg_|ecg_|mri_|mrt_|ct_|tac_"
    "|узи_|мрт_|biops";
inline constexpr std::string_view MEDICINES =
    "medicat|medicijn|medicin|medikament|médicament|arznei|lægemid|legemid|läkemed|lääke|lääki|lyfse|ravim|vaist|leki_"
    "|leków|leky_|lék_|léky|liek_|lieky|lijek|gyógyszer|лекарств|препарат|ліки|φάρμακ|ilaç|دواء|أدوية|دارو|תרופ|दवा"
    "|ওষুধ|ยา_|thuốc|obat_|用药|药物|お薬|복약|투약|약_|prescri|recept_|recepter|receptet|recepten|receptek|recepty"
    "|recepta|receptu|receptai|rezept|ricetta|ricette|receta_|recetas_|receita|resept|resep_|retsept|reçete|рецепт"
    "|συνταγ|处方|処方|처방|وصفة|מרשם|ใบสั่ง|đơn thuốc|tablet|tabl_|kapsel|kapsul|capsul|comprim|compresse|pastill|pill_"
    "|pills_|дозировк|dosage|dosering|dosierung|posolog|dawkow|allerg|alerg|аллерг|алерг|αλλεργ|过敏|アレルギー"
    "|알레르기|حساسية|אלרגי|แพ้ยา|dị ứng|vaccin|vakcin|vaksin|rokot|impf|szczepi|očkov|aşı_|aşılar|вакцин|прививк"
    "|щеплен|εμβόλ|ワクチン|予防接種|疫苗|백신|접종|تطعيم|חיסונ|टीका|วัคซีน|tiêm chủng";
inline constexpr std::string_view CARE =
    "dr_|dra_|mudr|md_|gp_|д-р_|doctor|physician|arzt|ärzt|læge|lege_|legen_|läkar|lääkär|læknir|arst_|ārst|gydytoj"
    "|lekarz|lékař|lekár|orvos|medico|médico|médica|medic_|médecin|лекар_|врач|лікар_|ιατρ|γιατρ|ljekar|liječnik"
    "|zdravnik|doktor|hekim|طبيب|دكتور|پزشک|دکتر|רופא|डॉक्टर|แพทย์|หมอ|bác sĩ|dokter|医生|医师|医師|의사|전문의|nurse"
    "|pflege|infirmi|enfermer|enfermeir|infermier|verpleeg|sygepl|sykepl|sköters|hoitaja|pielęgn|sestr|ápoló|медсест"
    "|midwi|hebamme|jordemo|barnmorska|clinic|klini|hospital|spital|krankenh|sygehus|sykehus|sjukhus|sairaala|szpital"
    "|nemocnic|kórház|hastane|больниц|поликлиник|лікарн|νοσοκομ|병원|医院|病院|クリニック|مستشفى|بیمارستان|בית חולים"
    "|अस्पताल|โรงพยาบาล|bệnh viện|rumah sakit|surgery|therap|terapi|psycholog|psykolog|psicólog|psiholog|psychiat"
    "|dermatolog|cardiolog|kardiolog|neurolog|ginecolog|ginekolog|gynækolog|gynäkolog|gynekolog|gynaecolog|physio"
    "|fysio|fisio|dentist|zahn|stomatolog|emergency|urgência|urgences|urgencias|notaufnahme|spoedeisend"
    "|pronto soccorso|referral|remiss_|skierowan|lähet|beutaló|направлени|treatment|behandl|traitement|tratamient"
    "|tratament|trattament|tractament|behandeling|leczeni|léčb|liečb|kezelés|tedavi|лечени|лікуван|θεραπ|治疗|治療"
    "|치료|진료|علاج|درمان|טיפול|इलाज|รักษา|điều trị|perawatan";
inline constexpr std::string_view APPOINTMENTS =
    "appointment|rendez-vous|arzttermin|cita_|citas_|consulta_|consultas|turno_|appuntament|afspra|aftaler"
    "|timebestilling|boka tid|ajanvaraus|vastaanotto|wizyt|návštěv|termín_|termíny_|objednán|időpont|programări"
    "|programare|randevu|приём|прием_|записаться|запись к|прийом|ραντεβού|予約|예약|预约|挂号|موعد|مواعيد|نوبت|תורים"
    "|תור_|अपॉइंटमेंट|นัดหมาย|lịch hẹn|janji temu|visita_|visitas_|vizit|vizitas|consultation|next visit";
// Their names come from Greek and Latin in most languages.
inline constexpr std::string_view ILLNESSES =
    "genet|heredit|pathogen|cancer|cáncer|krebs|kræft|kreft|igg_|igm_|borreli|boreli|neumol|neumól|hörtest|hörverlust"
    "|audiogr|hearing test|sober_|relapse|craving|rückfall|prep_|undetectable|cramps|pregnancy test|unprotected"
    "|prolaps|prothes|protes_|prótesis|protesi|lithium|litium|ivf_|embryo|follic|follik|suizid|suïcid|masennu|ahdistu"
    "|depres|dioptr|cyl_|sph_|pcr_|sars|dialy|virus|viral_|bacteri|bakteri|chlamyd|klamyd|gonorr|syphil|sífil|herpes"
    "|hiv_|cd4_|covid|immuni|imuni|nodul|nódul|cyst|anamne|psych|psyk|psik|psic|cardi|kardi|neuro|gastr|derma|gyna"
    "|gyne|ginec|ginek|onkolog|oncolog|radiolog|ortop|orthop|urolog|endokrin|endocrin|pneumo|pulmon|bronch|bronk"
    "|bronqu|hepat|nephr|nefr|arthr|artri|artro|osteo|diabet|insulin|hyperten|hyperton|hiperten|hiperton|hypoth|hypoty"
    "|hipoti|thyro|tiro|asthm|astma|asma_|allerg|alerg|infect|infekt|infecc|infekc|inflam|vaccin|vakcin|vaksin|trombo"
    "|thromb|hæmo|haemo|hämo|hemo|cholest|kolest|colest|glicem|glykæm|glykem|glycem|glycæm|tumor|tumour|carcin|karcin"
    "|karzin|depress|depresi|anxi|epilep|migrän|migræn|migren|migrain|arrhyt|arytm|aritm|infarct|infarkt|abdom|trauma"
    "|fractur|fraktur|chirurg|cirug|kirurg|biops|endosc|endosk|tomogra|mammogra|hormon|antibio|antigen|antibod|antikör"
    "|serolog|urin|leuco|leuko|erythro|eritro|lymph|limfo|gravid|obstetr|pediatr|pädiatr|pædiatr|geriatr|suicid"
    "|selvmord|selbstmord|självmord|dental|zahn|tooth|teeth|zub_|кардио|кардіо|невро|гастро|дермат|гинеко|гінеко"
    "|онколог|ортопед|уролог|эндокрин|ендокрин|диабет|діабет|инсулин|інсулін|гиперто|гіперто|астм|аллерг|алерг|инфекц"
    "|інфекц|вакцин|тромб|гемо|холестер|опухол|пухлин|депресс|депресі|эпилеп|мигрен|мігрен|инфаркт|інфаркт|травм"
    "|перелом|операци|операці|хирург|хірург|биопс|томогра|гормон|антиген|антител|терап|спонди|протруз|διαβητ|υπέρτασ"
    "|καρδι|αλλεργ|λοίμωξ|血糖|혈당|血圧|血压|혈압|糖尿|高血压|高血圧|感染|癌|당뇨|고혈압|감염|암_|سكري|ضغط الدم|سرطان"
    "|סוכרת|סרטן|मधुमेह|कैंसर|เบาหวาน|ความดัน|มะเร็ง|tiểu đường|huyết áp|ung thư|kencing manis|kanker";
// What hurts, and where.
inline constexpr std::string_view COMPLAINTS =
    "pain_|ache_|dor_|dores|headache|schmerz|kopfweh|douleur|dolor_|dolore_|pijn_|smerte|smärta|värk|kipu|särky|valu_"
    "|sāp|skausm|ból_|bóle|bolest|bol_|fájd|durere|ağrı|боль_|боли_|болит_|біль_|болк|πόνο|ألم|درد_|כאב|दर्द|ปวด|đau"
    "|nyeri|sakit|pusing|疼|痛|통증|복통|두통|fever|fieber|fièvre|fiebre|febbre|febre|koorts|feber|kuume|palavik"
    "|gorączk|horečk|láz_|febră|ateş_|температур|лихорад|πυρετ|حمى|बुखार|ไข้|sốt_|demam|发烧|发热|発熱|발열|cough|husten"
    "|toux|tos_|tosse|hoest|hoste|hosta|yskä|köha|kaszel|kašel|kašeľ|köhög|öksür|кашел|βήχ|سعال|سرفه|שיעול|खांसी|batuk"
    "|咳|기침|blood_|blut|sang_|sangre|sangue|bloed|blod|verens|krew|krwi|krev_|krvn|vérnyom|vércuk|sânge|кров|αίμα"
    "|دم_|خون|דם_|रक्त|เลือด|máu_|darah|血|혈|sleep|schlaf|sommeil|sueño|sonno_|slaap|sov_|sömn|søvn|insomni|nausea"
    "|übelkeit|dizz|schwindel|yrsel|rash_|wound|wunde|pansement|dressing|verband_|knee|knie_|hip_|shoulder|schulter"
    "|skulder|épaule|hombro|spalla|hüft|spine|wirbel|rygg|lung|keuhko|heart_|herz_|liver_|leber_|kidney|niere|thyroid"
    "|schilddr|schildkl|sköldk|pregnan|schwanger|embaraz|enceinte|incinta|grávida|gravid|zwanger|raskau|ciąż|těhot"
    "|tehot|terhes|gebelik|беремен|вагітн|έγκυ|حمل_|הריון|गर्भ|ตั้งครรภ์|mang thai|hamil|妊娠|임신|怀孕|mood_|panic|anxi"
    "|angst|thoughts|cried|crying|bleed|blutung|saignement|sangrado|sanguinamento|blødning|blödning|krwaw|krvác|vérzés"
    "|кровотеч|fell_|gestürzt|sturz_|chute_|caída|caduta|faldt_|falt_|föll_|upadek|upadł|pád_|padla|elesett|упал"
    "|bruise|swollen|geschwollen|gonflé|hinchad|breech|contraction|wehen_|attacks_|therapy session|mobilis|mobility"
    "|dement|demens|smoker|smoking|rauch|detected|nachgewiesen|reactive";
// Before a colon, or above a column of names.
inline constexpr std::string_view LABELS_OF_PERSONS =
    "patient|patientin|patsient|pasien|pasient|paciente|pacient|pacientas|pacients|paziente|potilas|beteg|hasta"
    "|пациент|пацієнт|ασθενής|患者|환자|مريض|المريض|בעל הפוליסה|מטופל|मरीज|ผู้ป่วย|bệnh nhân|client|klient|klientin"
    "|utente|assistito|resident|bewohner|name|full name|prepared for|nome|nombre|nom|naam|navn|namn|nimi|imię"
    "|imię i nazwisko|jméno|meno|név|nume|ad soyad|фио|имя|ім'я|піб|име|όνομα|ονοματεπώνυμο|الاسم|שם|नाम|ชื่อ|họ tên"
    "|họ và tên|nama|姓名|氏名|이름|성명|vardas|vārds";
// What goes with what is written for everybody.
inline constexpr std::string_view PUBLIC_TALK =
    "comment_|comments|kommentar|commentaire|comentario|comentário|commenti_|reacties|коментар|комментари|评论"
    "|コメント|댓글|share this|artikel teilen|partager cette|compartir|partilhar|les også|läs också|lesen sie auch"
    "|lire aussi|leia também|lee también|leggi anche|lees ook|lue myös|czytaj też|czytaj także|related articles"
    "|similar articles|関連記事|min read|views_|up next|medically reviewed|standings|fantasy|playoffs|lineup|line-up"
    "|player_|players_|answers_|antworten_|replies|newsletter|redaktion|redaktor|редакц|編集部|编辑：|기자_"
    "|last edited|redigerades|bibliograf|abstract_|аннотац|literaturverz|encyclop|wikipedia|podcast";
inline constexpr std::string_view LESSONS =
    "lesson|course_|courses_|quiz|lektion|kurs_|kurse_|leçon|lección|lezione|oppgave|uppgift|opgave|tehtäv|lekcja"
    "|lekce|cvičení|feladat|ders_|урок|курс_|课程|レッスン|강의";
inline constexpr std::string_view WORK_ON_PROGRAMS =
    "assignee|reporter_|pull request|issue #|issues_|sprint|milestone|backlog|api_|latency|dashboards_|repository"
    "|commit_|commits_|staging|changelog|release_|releases_|bug_|in progress|json|wireframe|translation|glossary"
    "|console.|hot reload|show code|storybook|prototype|merge request|pipelines|unit test|campaign|keyword_|clicks_"
    "|impressions_|survey_|backers|zugewiesen an|steps to|user story|reference_|component_";
inline constexpr std::string_view BUSINESS =
    "vat_|mwst|ust_|umsatzsteuer|tva_|iva_|btw_|moms_|mva_|alv_|dph_|áfa_|kdv_|ндс_|пдв_|ддс_|ddv_|pdv_|pvm_|pvn_|gst_"
    "|φπα|消費税|増値税|增值税|부가세|invoice|rechnung|facture_|factures_|fattur|factura_|facturas_|faktur|lasku_"
    "|laskut_|számla_|számlák|soll_|debit_|débit_|debe_|dare_|ledger|bookkeep|journal de|exercice|customer|kunden_"
    "|receivable|payable_|purchase order|supplier|lieferant|fournisseur|proveedor|fornitor|leverancier|revenue"
    "|gross volume|payout|profit|laba bersih|penjualan|pembelian|ventes_|achats_|ventas_|compras_|vendite_|acquisti_"
    "|sprzedaż|zakupy_|prodej|nákup_|expense report|angebot_|angebote_|tenant|mieter_|commune_|municipal"
    "|compte administratif|gemeinderat|council_|employees|payroll run|forecast";
inline constexpr std::string_view SHOPS =
    "warenkorb|zur kasse|cart_|checkout|add to|basket|panier_|carrito|cesta_|carrello|winkelwagen|indkøbskurv|kurv_"
    "|varukorg|handlekurv|ostoskori|koszyk|košík|kosár_|coș de|sepet|корзин|кошик|καλάθι|购物车|買い物かご|장바구니"
    "|shipping|versand|livraison|envío|spedizione|bezorg|levering_|leverans|dostawa|doprava_|szállítás|kargo_|доставк"
    "|bestell|auftrag_|commande_|pedido|ordine_|zamówien|objednávk|vergleich|compare offers|comparison|comparat"
    "|zum anbieter|order placed|your orders|buy it again|to ship|listings|for sale|ticket|row_|seat_|sitz_|check-in";
// clang-format on

} // namespace vembra::rules::page_words
