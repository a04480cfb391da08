#pragma once

#include <string_view>

namespace vembra::rules {

// What people, settings and pages call a password in the languages of most desktops, in small letters. They are also
// found within other words.
constexpr std::string_view PASSWORD_NAMES[] = {"password", "passwort", "passwd", "passcode", "passphrase", "kennwort",
    "mot de passe", "contraseña", "contrasena", "contrasenya", "contrasinal", "senha", "palavra-passe", "wachtwoord",
    "lösenord", "losenord", "adgangskode", "kodeord", "passord", "salasana", "lykilorð", "parool", "slaptažodi", "hasł",
    "haslo", "hesl", "gesl", "lozink", "zaporka", "jelszo", "jelszó", "jelsza", "parola", "parolă", "şifre", "sifre",
    "парол", "лозинк", "κωδικός πρόσβασης", "κωδικός", "κωδικος", "συνθηματικό", "كلمة المرور", "كلمة مرور",
    "كلمة السر", "كلمة سر", "الرقم السري", "رمز عبور", "گذرواژه", "סיסמה", "סיסמא", "סיסמת", "رمز الواي", "पासवर्ड",
    "পাসওয়ার্ড", "รหัสผ่าน", "mật khẩu", "kata sandi", "kata laluan", "密码", "密碼", "口令", "パスワード", "비밀번호",
    "암호", "비번", "гасло", "құпиясөз", "құпия сөз", "сырсөз", "нууц үг", "рамзи убур", "գաղտնաբառ", "პაროლი",
    "fjalëkalim", "cyfrinair", "pasfhocal", "facal-faire", "pasahitza", "wagwoord", "passwuert", "loyniorð", "salasõna",
    "tunnussana", "nywila", "iphasiwedi", "şifrə", "palabra clave", "palavra-chave", "parola chiave", "kodord",
    "פאסווארד", "پاس ورڈ", "پاسورڈ", "پسورد", "সংকেতশব্দ", "ਪਾਸਵਰਡ", "પાસવર્ડ", "கடவுச்சொல்",
    "పాస్‌వర్డ్", "పాస్వర్డ్", "ಪಾಸ್‌ವರ್ಡ್", "ಪಾಸ್ವರ್ಡ್",
    "പാസ്‌വേഡ്", "പാസ്സ്‌വേഡ്", "මුරපදය", "စကားဝှက်", "ពាក្យសម្ងាត់", "លេខសម្ងាត់",
    "ລະຫັດຜ່ານ", "የይለፍ ቃል"};

} // namespace vembra::rules
