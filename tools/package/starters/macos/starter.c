/* What macOS starts, asks to come forward, brings links to and tells to end. It has no window: it starts the script
   beside it, once more for each wish, and the program's own lock brings them all to the one that runs. */
typedef void *id;
id objc_getClass(const char *), sel_registerName(const char *), objc_allocateClassPair(id, const char *, long);
void objc_registerClassPair(id), objc_msgSend(void);
signed char class_addMethod(id, id, void *, const char *);
int _NSGetExecutablePath(char *, unsigned *), kill(int, int), waitpid(int, int *, int);
int posix_spawn(int *, const char *, const void *, const void *, char *const *, char *const *);
int pthread_create(void *, const void *, void *(*)(void *), void *);
char *realpath(const char *, char *), *strrchr(const char *, int), *strcpy(char *, const char *), ***_NSGetEnviron(void);
void _exit(int);

#define ASK(type, ...) ((type(*)(id, id, ##__VA_ARGS__))objc_msgSend)
#define NAME sel_registerName

static char script[4200];
/* One is the program. The others hand a wish over to it, or follow it when it is just ending. */
enum { MOST = 64 };
static int running[MOST];

/* The first two words are ours. */
static void start(char **words) {
  int at = 0;
  while (running[at] && at < MOST - 1) at++;
  words[0] = "sh";
  words[1] = script;
  posix_spawn(&running[at], "/bin/sh", 0, 0, words, *_NSGetEnviron());
}

static void *wait_for_end(void *_) {
  int status = 256, ended;
  while ((ended = waitpid(-1, &status, 0)) > 0)
    for (int at = 0; at < MOST; at++)
      if (running[at] == ended) running[at] = 0;
  _exit(status >> 8 & 255);
}

static signed char reopened(id self, id name, id app, signed char has_windows) {
  start((char *[]){0, 0, 0});
  return 0;
}
static void linked(id self, id name, id app, id links) {
  for (long at = 0; at < ASK(long)(links, NAME("count")); at++) {
    id link = ASK(id)(ASK(id, long)(links, NAME("objectAtIndex:"), at), NAME("absoluteString"));
    start((char *[]){0, 0, ASK(char *)(link, NAME("UTF8String")), 0});
  }
}
static long ending(id self, id name, id app) {
  for (int at = 0; at < MOST; at++)
    if (running[at]) kill(running[at], 15);
  return 2; /* "Later": we end with it. */
}

int main(int count, char **arguments) {
  char named[4096], *words[count + 2];
  unsigned size = sizeof named;
  if (_NSGetExecutablePath(named, &size) || !realpath(named, script)) return 1;
  strcpy(strrchr(script, '/'), "/../Resources/start.sh");
  for (int i = 1; i <= count; i++) words[i + 1] = arguments[i];
  start(words); /* First of all: whatever fails below, the program runs. */
  id thread;
  pthread_create(&thread, 0, wait_for_end, 0);

  id kind = objc_allocateClassPair(objc_getClass("NSObject"), "Starter", 0);
  class_addMethod(kind, NAME("applicationShouldHandleReopen:hasVisibleWindows:"), reopened, "c@:@c");
  class_addMethod(kind, NAME("application:openURLs:"), linked, "v@:@@");
  class_addMethod(kind, NAME("applicationShouldTerminate:"), ending, "q@:@");
  objc_registerClassPair(kind);
  id app = ASK(id)(objc_getClass("NSApplication"), NAME("sharedApplication"));
  ASK(void, id)(app, NAME("setDelegate:"), ASK(id)(kind, NAME("new")));
  ASK(void)(app, NAME("run"));
}
