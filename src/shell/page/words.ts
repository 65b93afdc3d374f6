/** The dialog's texts in the page's language, as its root element names it. */

import { filled, type Values } from "../../core/shared/placeholders.ts";

/**
 * Looks up the dialog's English texts in a table and answers with the text in the page's language.
 * The position of a code here is the position of its text in each row of WORDS, so both must keep
 * the same order, and a new language goes at the end of both. English has no code: its texts are
 * the keys, and also what is shown when a lookup finds nothing. An English text changed in the
 * table must change at its callers too, or its translations are no longer found.
 */
const LANGUAGES = ["de", "es", "fr", "zh"];

/** By the English text; one text for each language, in the order above. */
const WORDS: Readonly<Record<string, readonly string[]>> = {
  "Open file": ["Datei öffnen", "Abrir archivo", "Ouvrir un fichier", "打开文件"],
  "Open files": ["Dateien öffnen", "Abrir archivos", "Ouvrir des fichiers", "打开文件"],
  "Save file": ["Datei speichern", "Guardar archivo", "Enregistrer le fichier", "保存文件"],
  "Choose folder": ["Ordner wählen", "Elegir carpeta", "Choisir un dossier", "选择文件夹"],
  "Captures to merge (two Kelvanes on GPS time)": [
    "Aufzeichnungen zum Zusammenführen (zwei Kelvanes mit GPS-Zeit)",
    "Capturas para combinar (dos Kelvane con hora GPS)",
    "Captures à fusionner (deux Kelvane à l’heure GPS)",
    "要合并的捕获（两台使用 GPS 时间的 Kelvane）",
  ],
  Open: ["Öffnen", "Abrir", "Ouvrir", "打开"],
  Save: ["Speichern", "Guardar", "Enregistrer", "保存"],
  Choose: ["Wählen", "Elegir", "Choisir", "选择"],
  Cancel: ["Abbrechen", "Cancelar", "Annuler", "取消"],
  Create: ["Anlegen", "Crear", "Créer", "创建"],
  Replace: ["Ersetzen", "Reemplazar", "Remplacer", "替换"],
  "New folder": ["Neuer Ordner", "Nueva carpeta", "Nouveau dossier", "新建文件夹"],
  Path: ["Pfad", "Ruta", "Chemin", "路径"],
  Size: ["Größe", "Tamaño", "Taille", "大小"],
  Changed: ["Geändert", "Modificado", "Modifié", "修改时间"],
  "“{name}” was not found.": [
    "„{name}“ wurde nicht gefunden.",
    "No se ha encontrado «{name}».",
    "« {name} » est introuvable.",
    "找不到“{name}”。",
  ],
  Name: ["Name", "Nombre", "Nom", "名称"],
  Folder: ["Ordner", "Carpeta", "Dossier", "文件夹"],
  Files: ["Dateien", "Archivos", "Fichiers", "文件"],
  "File type": ["Dateityp", "Tipo de archivo", "Type de fichier", "文件类型"],
  Places: ["Orte", "Lugares", "Emplacements", "位置"],
  Home: ["Persönlicher Ordner", "Carpeta personal", "Dossier personnel", "主文件夹"],
  Documents: ["Dokumente", "Documentos", "Documents", "文档"],
  Computer: ["Computer", "Equipo", "Ordinateur", "计算机"],
  "Nothing to choose in this folder": [
    "In diesem Ordner gibt es nichts zur Auswahl",
    "No hay nada que elegir en esta carpeta",
    "Rien à choisir dans ce dossier",
    "此文件夹中没有可选项",
  ],
  "Replace “{name}”?": [
    "„{name}“ ersetzen?",
    "¿Reemplazar «{name}»?",
    "Remplacer « {name} » ?",
    "替换“{name}”？",
  ],
  "A file of this name is already in {folder}. Its content will be lost.": [
    "Eine Datei dieses Namens liegt schon in {folder}. Ihr Inhalt geht verloren.",
    "Ya hay un archivo con este nombre en {folder}. Se perderá su contenido.",
    "Un fichier de ce nom existe déjà dans {folder}. Son contenu sera perdu.",
    "{folder} 中已有同名文件。其内容将会丢失。",
  ],
  "All files": ["Alle Dateien", "Todos los archivos", "Tous les fichiers", "所有文件"],
  "Capture files": [
    "Aufzeichnungsdateien",
    "Archivos de captura",
    "Fichiers de capture",
    "捕获文件",
  ],
  "Kelvane firmware": ["Kelvane-Firmware", "Firmware Kelvane", "Firmware Kelvane", "Kelvane 固件"],
  "Generator configuration": [
    "Generatorkonfiguration",
    "Configuración del generador",
    "Configuration du générateur",
    "发生器配置",
  ],
  Text: ["Text", "Texto", "Texte", "文本"],
};

/**
 * Takes the first two letters of the page's language, so "de-CH" gives "de", index 0, and "Size"
 * comes out as "Größe". With "en" the index is -1, where no row has a text, and the English text
 * itself goes on; so does a text without a row. Placeholders such as {name} are filled after that
 * choice, so each translation has to carry them under the same names. The language is read at each
 * call, but a text already placed in an element does not follow a later change.
 */
export function say(text: string, values: Values = {}): string {
  const language = LANGUAGES.indexOf(document.documentElement.lang.slice(0, 2));
  return filled(WORDS[text]?.[language] ?? text, values);
}
